import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

export interface ControlledWindow {
  minimize(): void;
  isMaximized(): boolean;
  maximize(): void;
  unmaximize(): void;
  close(): void;
}

export interface WindowControlsOptions {
  /** The main window while it lives. */
  window(): ControlledWindow | null;
  quit(): void;
}

/** The buttons of a window whose frame the page draws. Closing hides it where the person wants that, as ever. */
export const windowControlHandlers = ({ window, quit }: WindowControlsOptions) =>
  ({
    'window:minimize': () => window()?.minimize(),
    'window:maximize'() {
      const main = window();
      if (main?.isMaximized()) main.unmaximize();
      else main?.maximize();
    },
    'window:close': () => window()?.close(),
    'window:quit': quit,
  }) satisfies RequestHandlers<unknown>;
