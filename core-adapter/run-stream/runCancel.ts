/** Asks Core to stop a run, and says who wants that as long as Core takes it. */
import { type RUN_CANCEL_CATEGORIES, RUN_CANCEL_SOURCE } from '../../core-contracts/run-stream/values.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';

export interface AssistantRunCancelBody {
  reason: string;
  source?: string;
  cancelSource?: (typeof RUN_CANCEL_CATEGORIES)[number];
}

const REFUSED_FOR_MS = 10 * 60_000;
const UNSPECIFIED = 'unspecified';
let refused: Deadline | null = null;

function categoryOf(source: string): (typeof RUN_CANCEL_CATEGORIES)[number] {
  if (source.startsWith('user') || source === 'session_deleted') return 'user';
  if (source.startsWith('auth_')) return 'auth';
  return source === 'clear_all_data' ? 'data' : 'system';
}

/** Gives what `send` answered last. An older Core refuses the source, and then gets the reason alone. */
export async function sendAssistantRunCancel<Answer extends { status: number }>(
  send: (body: AssistantRunCancelBody) => Promise<Answer>,
  { reason, source }: { reason: string; source?: string | null },
  clock: Clock = systemClock,
): Promise<Answer> {
  const named = source && source !== UNSPECIFIED && RUN_CANCEL_SOURCE.test(source) ? source : null;
  if (!named || timeLeft(clock, refused) > 0) return send({ reason });
  const answer = await send({ reason, source: named, cancelSource: categoryOf(named) });
  if (answer.status !== 400) return answer;
  refused = deadlineIn(clock, REFUSED_FOR_MS);
  return send({ reason });
}
