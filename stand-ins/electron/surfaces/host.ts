/** What the native surfaces need of the windows and of the browser. */
export interface SurfaceHost {
  isReady(): boolean;
  userDataFolder(): string | null;
  quit(): void;
  /** The `BrowserWindow` that has the focus. */
  focusedWindow(): object | null;
  /** The `WebContents` that a person types into. */
  focusedPage(): object | null;
  /** What can be covered in a `BrowserWindow`; null where nothing can lie over its page. */
  surfaceOf?(window: object): Surface | null;
  /** The text clipboard that the pages share. */
  clipboard?: { readText(): Promise<string>; writeText(text: string): Promise<void> };
  /** Set only when a person sits before the browser and answers. */
  person?: Person;
}

export interface Surface {
  /** Where the person last pressed in it. */
  pressedAt: Electron.Point;
  /** Opens an empty page that lies over the whole window and can be seen through. */
  cover(): Promise<{ targetId: string; close(): void }>;
}

/** A small page of the stand-in's own, shown in place of a native surface. */
export interface OwnPage {
  html: string;
  width: number;
  height: number;
  /** It lies over this, in place of a window of its own. */
  over?: Surface;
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
  focusedPage: () => null,
};

export function connectSurfaces(connected: Partial<SurfaceHost>) {
  Object.assign(host, connected);
}
