/**
 * Shows the person what a step does on their desktop, and hears when they take it over. It is never a condition of a
 * step: whoever calls it goes on when it fails, and waits for it only so long.
 */
export interface StepPresenter {
  /** `app` is the one that the step names, and `displayIndex` its place among the system's displays. */
  stepStarted(step: { capability: string; app: string | null; displayIndex?: number | undefined }): void;
  /** The name of the app that turned out to be in front. */
  appKnown(app: string | null): void;
  /** The drawn cursor glides to where the next input goes. Resolves when the input may follow. */
  beforeInput(target: { x: number; y: number; kind: string }): Promise<void>;
  /**
   * Called right before every single input, drawn or not, and gives what to call once that is delivered. Until then, and
   * a moment longer, presses of this kind are the assistant's own; those of the other kind are still the person's. The
   * end of the step ends it too.
   */
  injecting(kind: 'mouse' | 'keys'): () => void;
  /** Takes a picture without anything drawn in it. */
  aroundCapture<T>(capture: () => Promise<T>): Promise<T>;
  /** "revoked" and "stopped" hide everything at once; after any other word the next step may follow. */
  stepEnded(outcome: string): void;
}
