/** What the native surfaces need of the windows and of the browser. */
export interface SurfaceHost {
  isReady(): boolean;
  userDataFolder(): string | null;
  quit(): void;
  /** The `BrowserWindow` that has the focus. */
  focusedWindow(): object | null;
  /** The text clipboard that the pages share. */
  clipboard?: { readText(): Promise<string>; writeText(text: string): Promise<void> };
  /** Set only when a person sits before the browser and answers. */
  person?: Person;
}

/** A small page of the stand-in's own, shown in place of a native surface. */
export interface OwnPage {
  html: string;
  width: number;
  height: number;
  /** Answers what the page asks while it is open. */
  respond?(request: unknown): unknown;
}

export interface Person {
  /** Resolves with what the person answers there, or with null once the page was closed. */
  ask(page: OwnPage, signal: AbortSignal): Promise<unknown>;
  openAddress(url: string): Promise<void>;
}

/** Without a browser, as in a module's own test. */
export const host: SurfaceHost = {
  isReady: () => true,
  userDataFolder: () => null,
  quit: () => {},
  focusedWindow: () => null,
};

export function connectSurfaces(connected: Partial<SurfaceHost>) {
  Object.assign(host, connected);
}
