/** An app that a name could have meant, or that it means. */
export interface DesktopAppCandidate {
  bundleId: string;
  name: string;
  /** The home folder of the person is written as `~`. */
  path: string;
}

/** Why a step on the desktop was not done. Core gets the code, and people the sentence. */
export class DesktopControlError extends Error {
  override name = 'DesktopControlError';
  readonly code: string;
  readonly candidates: readonly DesktopAppCandidate[];
  constructor(code: string, message: string, candidates: readonly DesktopAppCandidate[] = []) {
    super(message);
    this.code = code;
    this.candidates = candidates;
  }
}

export const notGranted = () =>
  new DesktopControlError('desktop_control_not_granted', 'The use of this computer is not granted.');
