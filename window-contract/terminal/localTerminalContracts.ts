/** What terminals may take and what crosses to the window. Shared by their host, the window's bridge and their own view. */

export const LOCAL_TERMINAL_LIMITS = Object.freeze({
  /** Those that have not ended. */
  sessionsPerProject: 3,
  replayBytes: 256 * 1024,
  /** Of one write, such as a paste. */
  writeBytes: 1024 * 1024,
  minCols: 2,
  maxCols: 500,
  minRows: 1,
  maxRows: 300,
});

/** So many lines can be scrolled back to. */
export const TERMINAL_SCROLLBACK = 5000;

export interface TerminalSize {
  cols: number;
  rows: number;
}
const DEFAULT_SIZE: TerminalSize = { cols: 80, rows: 24 };

const within = (value: unknown, fallback: number, min: number, max: number) => {
  const whole = typeof value === 'number' && Number.isFinite(value) ? Math.floor(value) : fallback;
  return Math.min(Math.max(whole, min), max);
};

export function clampTerminalSize(size: unknown, fallback: TerminalSize = DEFAULT_SIZE): TerminalSize {
  const { cols, rows } = (size ?? {}) as Partial<Record<keyof TerminalSize, unknown>>;
  const { minCols, maxCols, minRows, maxRows } = LOCAL_TERMINAL_LIMITS;
  return { cols: within(cols, fallback.cols, minCols, maxCols), rows: within(rows, fallback.rows, minRows, maxRows) };
}

export interface TerminalExit {
  code: number | null;
  signal: string | null;
}

/** What the window is told of a terminal. Where its folder lies only as its owner reads it. */
export interface LocalTerminalSessionView {
  sessionId: string;
  projectId: string;
  displayPath: string;
  folderName: string;
  shell: string;
  cols: number;
  rows: number;
  startedAt: string;
  exit: TerminalExit | null;
}

/** Output is no event of the window: none of its pages draws it, and a flood would slow them all. */
export const LOCAL_TERMINAL_EVENT_CHANNELS = {
  exit: 'localTerminal:exit',
  show: 'localTerminal:show',
  hand: 'localTerminal:hand',
} as const;

export interface LocalTerminalExitEvent extends TerminalExit {
  sessionId: string;
}
/** The assistant opened a terminal or types into one. */
export interface LocalTerminalShowEvent {
  projectId: string;
  sessionId: string;
}
/**
 * Who may write: null while anybody may. `assistant`: it is typing. `person`: the program asks for a password or a code,
 * which is typed where the assistant sees nothing. `line`, `program`: the assistant waits until the person's half-written
 * line is gone, or the program that they work with. `ahead`: what the person has typed waits for the end of its command.
 */
export type TerminalHand = 'assistant' | 'person' | 'line' | 'program' | 'ahead' | null;
export interface LocalTerminalHandEvent {
  sessionId: string;
  hand: TerminalHand;
}

/** From the terminal's own view, which is no page of the window: each message is checked by its sender. */
export const TERMINAL_VIEW_SEND_CHANNELS = {
  input: 'terminalView:input',
  resize: 'terminalView:resize',
  ready: 'terminalView:ready',
  /** The next of its messages, a reset or some output, has been drawn. */
  taken: 'terminalView:taken',
} as const;
export const TERMINAL_VIEW_EVENT_CHANNELS = {
  reset: 'terminalView:reset',
  output: 'terminalView:output',
  paste: 'terminalView:paste',
  exit: 'terminalView:exit',
  focus: 'terminalView:focus',
} as const;

export interface TerminalViewReset {
  replay: string;
  exit: TerminalExit | null;
}

/** The one object that the view's page gets. */
export interface TerminalViewApi {
  onReset(listener: (reset: TerminalViewReset) => void): () => void;
  onOutput(listener: (text: string) => void): () => void;
  onPaste(listener: (text: string) => void): () => void;
  onExit(listener: (exit: TerminalExit) => void): () => void;
  input(data: string): void;
  resize(cols: number, rows: number): void;
  taken(): void;
  ready(): void;
}
