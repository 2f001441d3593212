import { RUN_STREAM_HEARTBEAT } from '../../core-contracts/run-stream/frameTypes.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { RunStreamFrame } from './assistantRunReducer.ts';
import { hasDurableFrameIdentity, skipAssistantRunStreamFrame } from './frames/frameSkip.ts';
import { readLiveFrame } from './liveFrames.ts';
import { parseDurableEvent } from './state/assistantRunEventReader.ts';

/**
 * Reads what a run's stream brought. A frame that does not read is passed over; an event that does not read throws,
 * since passing over it would lose its place.
 */
export function classifyAssistantRunFrame(sent: unknown): RunStreamFrame | { kind: 'ignored' } {
  if (hasDurableFrameIdentity(sent)) return { kind: 'event', event: parseDurableEvent(sent) };
  const live = readLiveFrame(sent);
  if (live) return { kind: 'live', live };
  const isHeartbeat = isRecord(sent) && sent.type === RUN_STREAM_HEARTBEAT;
  return isHeartbeat ? { kind: 'ignored' } : skipAssistantRunStreamFrame(sent, 0);
}
