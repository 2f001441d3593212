/**
 * What the person types while the assistant's command has the keys is for the shell, unless that command could be seen to
 * ask, or the person already talks with it.
 */
import { type Cancel, type Clock, passedSince } from '../../shared/clock.ts';
import type { DrawnRow } from './drawnRow.ts';
import type { Front } from './processTree.ts';
import { isLive, nothingAhead, type OwnLine, type TerminalSession, type TypedAhead } from './session.ts';
import { CHOICE } from './takeover.ts';
import { couldAsk, mayRead, waitsForCommand } from './turn.ts';
import { CLEAR_LINE, TypedLine } from './typedLine.ts';

/** Who has rested so long has seen what stands there. Where a secret is asked for, what comes after a whole line may be one. */
const REST_MS = 1_000;
const REST_BEFORE_SECRET_MS = 500;
/** Nobody answers sooner. */
const REACTS_MS = 300;
/** But for who waits to be asked for a password: what was still being typed so shortly before may be one. */
const EXPECTS_MS = 500;
/** Most commands end sooner, and nobody needs to be told. */
const TOLD_AFTER_MS = 400;
const LOOK_MS = 50;
const LATER_LOOK_MS = 250;
/** A line has been taken by then, also on a slow line to another computer. */
const TAKEN_MS = 700;
const WAITS_MS = 300;

const ENDS_LINE = /[\r\n]$/;
/** What comes after Ctrl+D is for whoever reads next, too. */
const ENDS_INPUT = /[\r\n\x04]/;
const GIVES_UP = /^[\x03\x1c]$/;
const SUSPENDS = '\x1a';
const HOME = '\x1b[H';
/** Enough for a whole screen with its colours. */
const SCREEN_CHARS = 64 * 1024;

/** Whoever has taken back what they had begun goes on with something else. */
function endsWhole(kept: readonly string[]): boolean {
  const line = new TypedLine();
  for (const key of kept) line.press(key);
  return line.isEmpty;
}

/**
 * Whoever has left a line half written may go on with it, though a question stands there by now: only what is plainly an answer is
 * one. Null until that can be told.
 */
function answersBeside(kept: readonly string[], fresh: readonly string[], isByKey: boolean): boolean | null {
  if (endsWhole(kept)) return true;
  // Its first key tells: a sign alone, or what moves in a list.
  if (isByKey) return CHOICE.test(fresh[0]!) || /^[\x1b ]/.test(fresh[0]!);
  const end = fresh.findIndex(keys => ENDS_LINE.test(keys));
  return end < 0
    ? null
    : CHOICE.test(
        fresh
          .slice(0, end + 1)
          .join('')
          .trim(),
      );
}

/** Where it begins. One that came whole and at once is no answer. */
function lastLine(kept: readonly string[]): number | null {
  const from = kept.findLastIndex((keys, index) => ENDS_LINE.test(keys) && index < kept.length - 1) + 1;
  return kept.length - from > 1 || !ENDS_LINE.test(kept.at(-1) ?? '') ? from : null;
}

/** On the prompt everybody could read it. */
function dropSecret(ahead: TypedAhead) {
  if (ahead.secretFrom !== null) ahead.kept.splice(ahead.secretFrom);
  ahead.secretFrom = null;
}

export const isAhead = ({ ahead }: TerminalSession): boolean => ahead.kept.length + ahead.fresh.length > 0;

export interface TypedAheadOptions {
  clock: Clock;
  lookInFront(session: TerminalSession): Promise<Front | null>;
  rowOf(session: TerminalSession): DrawnRow;
  asksForSecret(session: TerminalSession): boolean;
  /** `isCommand`: to a shell that waits for one. */
  send(session: TerminalSession, keys: string, isCommand?: boolean): boolean;
  tellHand(session: TerminalSession): void;
}

export function createTypedAhead(options: TypedAheadOptions) {
  const { clock, lookInFront, rowOf, asksForSecret, send, tellHand } = options;
  /** Those that are being looked at, or how to end the wait for the next look. */
  const looks = new WeakMap<TerminalSession, 'now' | Cancel>();

  function write(session: TerminalSession, keys: string): boolean {
    const { ahead, own } = session;
    const isNext = own !== null && own.answeredAt !== null && noteAnswer(session, own);
    const givesUp = GIVES_UP.test(keys);
    if (givesUp) forget(session);
    if (givesUp || keys === SUSPENDS || (!own?.isLast && !isAhead(session))) return send(session, keys);
    if (!isLive(session)) return false;
    const isWhole = endsWhole(ahead.kept);
    const restMs = isWhole && asksForSecret(session) ? REST_BEFORE_SECRET_MS : REST_MS;
    const hasRested = ahead.kept.length === 0 || passedSince(clock, ahead.lastAt) >= restMs;
    ahead.lastAt = clock.now();
    if (ahead.isLate && !hasRested) {
      ahead.isLate = !ENDS_LINE.test(keys);
      return true;
    }
    ahead.isLate = false;
    if (!hasRested && !isNext && !ahead.isTalking && ahead.fresh.length === 0) {
      ahead.kept.push(keys);
      ahead.keptUntil = ahead.lastAt;
    } else {
      if (ahead.fresh.push(keys) === 1) ahead.freshAt = ahead.lastAt;
      void look(session);
    }
    return true;
  }

  /** What comes after their answer is typed ahead again. A new password is asked for twice, and may be typed sooner than that. */
  function noteAnswer({ takeover, ahead }: TerminalSession, own: OwnLine): boolean {
    const isNext = takeover.line.isEmpty;
    if (isNext) own.isLast = !takeover.isLocked || passedSince(clock, own.answeredAt!) >= REST_MS;
    if (isNext) ahead.askedAt = null;
    if (isNext && own.isLast) ahead.isTalking = false;
    own.answeredAt = isNext ? null : clock.now();
    return isNext;
  }

  const forget = (session: TerminalSession) => void (session.ahead = nothingAhead());

  async function look(session: TerminalSession) {
    const last = looks.get(session);
    if (last === 'now') return;
    last?.();
    looks.set(session, 'now');
    const at = clock.now();
    const front = await lookInFront(session).catch(() => null);
    looks.delete(session);
    if (!isLive(session)) forget(session);
    if (isAhead(session)) decide(session, front, at);
    tellHand(session);
    if (!isAhead(session)) return forget(session);
    const lookAgain = () => {
      looks.delete(session);
      void look(session);
    };
    const isNew = passedSince(clock, session.ahead.keptAt) < REST_MS;
    looks.set(session, clock.after(isNew ? LOOK_MS : LATER_LOOK_MS, lookAgain));
  }

  /** `at`: when the look began. Until it ended, much may have happened. */
  function decide(session: TerminalSession, front: Front | null, at: number) {
    const { ahead } = session;
    const own = session.own!;
    const row = rowOf(session);
    const isWaiting = waitsForCommand({ front, row });
    ahead.waitsSince = isWaiting ? (ahead.waitsSince ?? at) : null;
    ahead.lostSince = front ? null : (ahead.lostSince ?? at);
    const isSecret = asksForSecret(session);
    const isFresh = ahead.fresh.length > 0;
    const isAsked = front !== null && !isWaiting && isForCommand(session, front, isFresh ? ahead.freshAt : at);
    const isAnswer = !isFresh || isSecret || answersBeside(ahead.kept, ahead.fresh, front?.isByKey === true);
    if (isAsked && isAnswer === null) return;
    if (isAsked && isFresh && isAnswer) {
      own.isLast = false;
      own.group = front.group;
      // Where each key counts by itself, nobody knows when an answer ends.
      own.answeredAt = front.isByKey ? null : clock.now();
      ahead.isTalking = true;
      dropSecret(ahead);
      send(session, ahead.fresh.splice(0).join(''));
      return;
    }
    // On the prompt it would run with what was typed before. Whoever takes that back answers nothing.
    const isLate = ahead.askedAt !== null && ahead.freshAt - ahead.askedAt < LATER_LOOK_MS + REACTS_MS;
    if (isFresh && !isAsked && isLate && ahead.fresh[0] !== CLEAR_LINE) {
      ahead.isLate = !ENDS_LINE.test(ahead.fresh.splice(0).join(''));
    }
    if (isAsked && front.asksFor) ahead.askedAt = at;
    if (ahead.kept.length === 0) ahead.keptAt = clock.now();
    if (isFresh) ahead.keptUntil = ahead.lastAt;
    ahead.kept.push(...ahead.fresh.splice(0));
    if (isSecret && ahead.keptUntil > (own.shownAt ?? at) - EXPECTS_MS) ahead.secretFrom ??= lastLine(ahead.kept);
    if (isSecret || (ahead.isLate && passedSince(clock, ahead.lastAt) < REST_MS)) return;
    // It may only not have taken its last line yet, of which the terminal itself shows each letter: then no prompt follows.
    const isTaken = (own.shownAt !== null && row.before !== '') || at - own.at >= TAKEN_MS;
    // Something in the background may print on and on.
    const isQuiet = at - (own.shownAt ?? own.at) >= LOOK_MS || at - (ahead.waitsSince ?? at) >= WAITS_MS;
    const isReady = isWaiting && isTaken && isQuiet;
    // What the first of their lines has begun is theirs.
    const isTheirs = ahead.isFollowing && !ahead.isTalking && front !== null && front.group !== own.group;
    // Between two programs that is so for a moment. Where the system tells nothing at all, nothing is held back for good.
    const isUnknown = at - (ahead.lostSince ?? at) >= REST_MS;
    if (isReady || isTheirs || isUnknown) follow(session, front?.group ?? null, isReady);
  }

  /** `at`: when it was typed. */
  function isForCommand(session: TerminalSession, front: Front, at: number): boolean {
    const { ahead, takeover, buffer, bytesTotal } = session;
    const own = session.own!;
    const stoodMs = at - (own.shownAt ?? own.at);
    if (asksForSecret(session)) return stoodMs >= REACTS_MS;
    if (ahead.isFollowing && !ahead.isTalking) return false;
    const isKnown = ahead.isTalking || (front.is === 'program' && mayRead(front));
    if (front.group === own.group && isKnown) return true;
    const shown = () => buffer.end(Math.min(SCREEN_CHARS, bytesTotal - own.bytesBefore));
    const hasScreen = takeover.hasScreen || (front.isByKey === true && shown().includes(HOME));
    return couldAsk({ front, row: rowOf(session), stoodMs, ranMs: at - own.at, hasScreen });
  }

  /** One line at a time: the next may be for what this one begins. */
  function follow(session: TerminalSession, group: number | null, isCommand: boolean) {
    const { ahead, own, bytesTotal: bytesBefore } = session;
    dropSecret(ahead);
    if (ahead.kept.length === 0) return forget(session);
    const line = ahead.kept.findIndex(keys => ENDS_INPUT.test(keys)) + 1 || ahead.kept.length;
    const keys = ahead.kept.splice(0, line).join('');
    const now = clock.now();
    // What their first line has begun is never the assistant's.
    const ownGroup = ahead.isFollowing ? (own?.group ?? null) : group;
    session.own = { isLast: false, group: ownGroup, at: now, bytesBefore, shownAt: null, answeredAt: null };
    Object.assign(ahead, { isFollowing: true, isTalking: false, keptAt: now, waitsSince: null });
    if (ahead.kept.length === 0) forget(session);
    send(session, keys, isCommand);
  }

  return {
    write,
    /** The person is to be told where their keys are. */
    isLong: ({ ahead }: TerminalSession): boolean =>
      ahead.kept.length > 0 && !ahead.isFollowing && passedSince(clock, ahead.keptAt) >= TOLD_AFTER_MS,
  };
}
