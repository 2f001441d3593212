/** The plain text stream of a reply, for a Core that sends no segments. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { type Read, record } from '../../../shared/reading/read.ts';
import { canonical, is, text } from '../../../shared/reading/values.ts';
import { tolerant } from '../../fact-forms/forms.ts';

const ASSISTANT_RUN_DELTA_FRAME_TYPE = RUN_FRAME_TYPES.delta;

const id = canonical(512);
const frame = record({
  type: is(ASSISTANT_RUN_DELTA_FRAME_TYPE),
  runId: id,
  messageId: id,
  delta: text(Number.POSITIVE_INFINITY, 0),
});
export type AssistantRunDeltaFrame = Read<typeof frame>;
export const readAssistantRunDeltaFrame = tolerant(frame);

/** Where the plain text of one connection stands in the reply. */
export type LiveTextStream = {
  readonly mode: string;
  /** Where this connection's text begins; null until its first piece. */
  readonly deltaBase: number | null;
  /** How much this connection has brought. */
  readonly deltaChars: number;
  /** The reply that is held is exactly what the run's text segments make up. */
  readonly isOfSegments?: boolean;
};

/** The reply after one plain piece that follows held text: what a new connection repeats is not written twice. */
export function applyAssistantRunDeltaAfterSegments(
  held: string,
  delta: string,
  stream: LiveTextStream,
): { text: string; stream: LiveTextStream } {
  // A new connection may bring in one piece all that was written so far, which is more than is held. Only its first piece
  // tells: to compare each of them would put the whole text together again and again.
  const repeats = () => delta !== '' && (held.startsWith(delta) || delta.startsWith(held));
  const deltaBase = stream.deltaBase ?? (repeats() ? 0 : held.length);
  const start = deltaBase + stream.deltaChars;
  const isHeld = start + delta.length <= held.length;
  return {
    text: isHeld ? held : held + (start < held.length ? delta.slice(held.length - start) : delta),
    stream: { mode: stream.mode, deltaBase, deltaChars: stream.deltaChars + delta.length },
  };
}
