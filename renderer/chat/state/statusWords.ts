/** What stands in the last line of an answer that isn't done. */
import { runStatusLineDisplayText } from '../../../core-adapter/run-stream/frames/statusLine.ts';
import { orNull, record } from '../../../shared/reading/read.ts';
import { canonical, is } from '../../../shared/reading/values.ts';
import { coreTitle } from '../../page/saidByCore.ts';
import { duration } from './figures.ts';
import type { Speech } from './lines.ts';
import type { LiveRun } from './liveRun.ts';

/** What the run is at, in Core's words where there are some, and for how long. */
export function statusOf({ statusLine, steps, progress, outage }: LiveRun, speech: Speech) {
  if (outage) return { text: outage.lost ? speech.t.lineLost : speech.t.lineAway, elapsedMs: 0 };
  const step = steps.toSorted((a, b) => a.progressSeq - b.progressSeq).at(-1);
  const said = statusLine && runStatusLineDisplayText(statusLine, speech.language);
  // A tool has a line of its own.
  const label = progress?.phase === 'tool' ? null : progress?.label;
  const elapsedMs = step?.elapsedMs ?? progress?.heartbeat?.elapsedMs ?? 0;
  return { text: said || coreTitle(step?.label || label, speech.language) || speech.t.working, elapsedMs };
}

const QUIET_FROM_MS = 60_000;

/** A run that hangs looks like one that works: when Core last heard of it, how long had nothing come of it? */
export function quietOf({ turn }: LiveRun, speech: Speech): string | null {
  const { lastContactAt, lastModelOutputAt, lastMeaningfulProgressAt } = turn?.activity ?? {};
  const timeOf = (clock: string | null | undefined) => (clock ? Date.parse(clock) : 0);
  const last = Math.max(timeOf(lastModelOutputAt), timeOf(lastMeaningfulProgressAt));
  const quietMs = timeOf(lastContactAt) - last;
  return last > 0 && quietMs >= QUIET_FROM_MS ? speech.t.nothingNewFor(duration(quietMs, speech)) : null;
}

const readAsked = orNull(
  record({ status: is('awaiting_confirmation'), approval: record({ deviceName: canonical(200) }) }),
);

/** The other computer on which the run waits for the person: nothing follows until they have decided there. */
export const askedOn = ({ events }: Pick<LiveRun, 'events'>): string | null =>
  readAsked(events.at(-1)?.payload)?.approval.deviceName ?? null;
