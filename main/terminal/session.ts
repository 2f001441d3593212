import type { ChildProcess } from 'node:child_process';
import type { Cancel } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import type {
  LocalTerminalSessionView,
  TerminalExit,
  TerminalHand,
  TerminalSize,
} from '../../window-contract/terminal/localTerminalContracts.ts';
import { ReplayBuffer } from './replayBuffer.ts';
import { Takeover } from './takeover.ts';

export interface OwnLine {
  /** No key of the person's has gone out since. */
  isLast: boolean;
  /** The programs that had the keys when one did. */
  group: number | null;
  at: number;
  /** All output until then. */
  bytesBefore: number;
  /** When anything was last shown since. */
  shownAt: number | null;
  /** When the person last wrote an answer to it, and began no other line since. */
  answeredAt: number | null;
}

/** What the person has typed while the assistant's command had the keys. */
export interface TypedAhead {
  /** For the shell. */
  kept: string[];
  keptAt: number;
  /** When its last key came. */
  keptUntil: number;
  /** Begun after a rest, and not decided yet. */
  fresh: string[];
  freshAt: number;
  lastAt: number;
  /** Since then each look has found a shell that seems to wait for a command. */
  waitsSince: number | null;
  /** Since then each has found nobody in front. */
  lostSince: number | null;
  /** The shell has begun to take what was kept. */
  isFollowing: boolean;
  /** Meanwhile the person answers what is in front. */
  isTalking: boolean;
  /** The last look at which what is in front could be seen to ask, and waited. */
  askedAt: number | null;
  /** They answer a question that has just gone. */
  isLate: boolean;
  /** Where in what was kept a password may begin: they were typing that line when one was asked for. */
  secretFrom: number | null;
}
export const nothingAhead = (): TypedAhead => ({
  kept: [],
  keptAt: 0,
  keptUntil: 0,
  fresh: [],
  freshAt: 0,
  lastAt: 0,
  waitsSince: null,
  lostSince: null,
  isFollowing: false,
  isTalking: false,
  askedAt: null,
  isLate: false,
  secretFrom: null,
});

/** One shell, from its start until the window has closed it. */
export interface TerminalSession extends TerminalSize {
  readonly sessionId: string;
  readonly projectId: string;
  readonly cwd: string;
  readonly displayPath: string;
  readonly folderName: string;
  readonly shell: string;
  readonly startedAt: number;
  readonly child: ChildProcess;
  readonly buffer: ReplayBuffer;
  readonly onOutput: ReturnType<typeof createListeners<[chunk: string, bytes: number]>>;
  readonly takeover: Takeover;
  /** Of all output so far. */
  bytesTotal: number;
  /** What stands there may be a question for a secret, if it stays. */
  stopAsking: Cancel | null;
  exit: TerminalExit | null;
  /** The assistant's lines, one after the other. */
  sendChain: Promise<unknown>;
  /** What the window was last told of who may write. */
  hand: TerminalHand;
  /** The assistant was refused because of a line that the person has not finished, or a program that they work with. */
  waitsFor: 'line' | 'program' | null;
  refusedAt: number;
  /** The assistant's last line. Null before the first. */
  own: OwnLine | null;
  ahead: TypedAhead;
  /** The last write of the person. */
  typed: { at: number } | null;
  reportsMouse: boolean;
  tty: string | null;
  pendingSize: TerminalSize | null;
  /** Its last change of size, and the row in which the cursor stood then. */
  sized: { at: number; row: string } | null;
  closing: Promise<void> | null;
}

export type NewSession = Pick<
  TerminalSession,
  'sessionId' | 'projectId' | 'cwd' | 'displayPath' | 'folderName' | 'shell' | 'startedAt' | 'child' | 'cols' | 'rows'
>;

export const createSession = (facts: NewSession, replayBytes: number): TerminalSession => ({
  ...facts,
  buffer: new ReplayBuffer(replayBytes),
  onOutput: createListeners(),
  takeover: new Takeover(),
  bytesTotal: 0,
  stopAsking: null,
  exit: null,
  sendChain: Promise.resolve(),
  hand: null,
  waitsFor: null,
  refusedAt: 0,
  own: null,
  ahead: nothingAhead(),
  typed: null,
  reportsMouse: false,
  tty: null,
  pendingSize: null,
  sized: null,
  closing: null,
});

export const isLive = ({ exit, closing }: TerminalSession) => exit === null && closing === null;

export const viewOf = (session: TerminalSession): LocalTerminalSessionView => {
  const { sessionId, projectId, displayPath, folderName, shell, cols, rows, exit } = session;
  const startedAt = new Date(session.startedAt).toISOString();
  return { sessionId, projectId, displayPath, folderName, shell, cols, rows, startedAt, exit };
};
