/** Questions that may stand open for a while: one for each subject, each with its time. */
import type { Clock } from '../../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../../shared/deadline.ts';

export type QuestionEnd = 'superseded' | 'timeout' | 'session ended' | 'settled elsewhere';

export const SETTLED = 'settled elsewhere' satisfies QuestionEnd;

export interface OpenQuestion {
  /** Closes what is shown for it. */
  readonly signal: AbortSignal;
  /** Why nobody's answer counts any more; null while one does. To be asked after each wait. */
  over(): QuestionEnd | null;
  done(): void;
}

export function createOpenQuestions({ clock, limitMs }: { clock: Clock; limitMs: number }) {
  const open = new Map<string, AbortController>();
  return {
    isOpen: (subject: string): boolean => open.has(subject),
    /** Ends an older question about the same subject. `session` aborts when its session ends, or with a reason of its own. */
    begin(subject: string, session: AbortSignal): OpenQuestion {
      const question = new AbortController();
      const end = (reason: QuestionEnd) => question.abort(reason);
      open.get(subject)?.abort('superseded' satisfies QuestionEnd);
      open.set(subject, question);
      const deadline = deadlineIn(clock, limitMs);
      const stopTimer = clock.after(limitMs, () => end('timeout'));
      const sessionEnded = () => end(session.reason === SETTLED ? SETTLED : 'session ended');
      if (session.aborted) sessionEnded();
      session.addEventListener('abort', sessionEnded, { once: true });
      return {
        signal: question.signal,
        over() {
          // A computer that slept, or a box that held up the process, has not run the timer yet.
          if (timeLeft(clock, deadline) === 0) end('timeout');
          return question.signal.aborted ? (question.signal.reason as QuestionEnd) : null;
        },
        done() {
          stopTimer();
          session.removeEventListener('abort', sessionEnded);
          if (open.get(subject) === question) open.delete(subject);
        },
      };
    },
  };
}
