/** A step that Core reports, in the few words that the window shows of it. */
import { ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID } from '../../core-contracts/run-step-facts/runProgress.ts';
import { or, orNull, own, type Read, record } from '../../shared/reading/read.ts';
import { count, int, object, text } from '../../shared/reading/values.ts';
import type { RunProgressPresentation } from '../../window-contract/eventPayloads.ts';

const words = or(text(), '');
const presented = record({ phase: words, publicTitle: words, publicDetail: words });
const counter = or(count, 0);
const heartbeat = record({
  safeCode: or(text(undefined, 0), 'provider_reasoning'),
  elapsedMs: counter,
  receivedBytes: counter,
  contentBytes: counter,
  reasoningBytes: orNull(int()),
});

/** Steps of the agent have a view of their own, and what is known of the context is read on demand. */
const SHOWN_ELSEWHERE: ReadonlySet<string> = new Set(['', 'agent', 'context']);

/** Null for a step that is shown elsewhere. */
export function desktopRunProgressPresentation(payload: unknown): RunProgressPresentation | null {
  const sent = object(payload);
  const step = presented(sent);
  if (!sent || !step || SHOWN_ELSEWHERE.has(step.phase)) return null;
  const isHeartbeat = own(sent, 'stepId') === ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID;
  return {
    phase: step.phase,
    label: step.publicTitle,
    ...(step.publicDetail && { detail: step.publicDetail }),
    ...(isHeartbeat && { heartbeat: heartbeatOf(heartbeat(sent)!) }),
  };
}

const heartbeatOf = ({ safeCode, ...counts }: Read<typeof heartbeat>) => ({ activity: safeCode, ...counts });
