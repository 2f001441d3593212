import { useEffect, useReducer } from 'react';
import {
  RUN_STATUS_LINE_MODEL_NOTE_FRESH_MS,
  runStatusLineDisplayText,
} from '../../core-adapter/run-stream/frames/statusLine.ts';
import { OfflineIcon } from '../design/icons.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { duration } from './state/figures.ts';
import type { LiveRun } from './state/liveRun.ts';
import './StatusLine.css';
import type { Speech } from './state/lines.ts';
import { useSpeech } from './state/useSpeech.ts';

/** What the run is at, in Core's words where there are some, and for how long. */
export function statusOf({ statusLine, steps, progress, outage }: LiveRun, speech: Speech) {
  if (outage) return { text: outage.lost ? speech.t.lineLost : speech.t.lineAway, elapsedMs: 0 };
  const step = steps.toSorted((a, b) => a.progressSeq - b.progressSeq).at(-1);
  const said = statusLine && runStatusLineDisplayText(statusLine, speech.language);
  // A tool has a line of its own.
  const label = progress?.phase === 'tool' ? null : progress?.label;
  const elapsedMs = step?.elapsedMs ?? progress?.heartbeat?.elapsedMs ?? 0;
  return { text: said || step?.label || label || speech.t.working, elapsedMs };
}

/** A note in the model's own words is old after a while; the line says something else then. */
function useFreshness(atMs: number | null | undefined) {
  const [, again] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const left = (atMs ?? 0) + RUN_STATUS_LINE_MODEL_NOTE_FRESH_MS - Date.now();
    if (left <= 0) return;
    const timer = setTimeout(again, left + 50);
    return () => clearTimeout(timer);
  }, [atMs]);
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

export function StatusLine({ live }: { live: LiveRun }) {
  const speech = useSpeech();
  useFreshness(live.statusLine?.atMs);
  const { text, elapsedMs } = statusOf(live, speech);
  const quiet = quietOf(live, speech);
  return (
    <p className="StatusLine">
      {live.outage ? <OfflineIcon size={14} /> : <Spinner size={14} />}
      <span>{text}</span>
      {quiet && <span className="StatusLine-time">{quiet}</span>}
      {!quiet && elapsedMs >= 5_000 && <span className="StatusLine-time">{duration(elapsedMs, speech)}</span>}
    </p>
  );
}
