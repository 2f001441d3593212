import { type ReactNode, useEffect, useReducer } from 'react';
import { RUN_STATUS_LINE_MODEL_NOTE_FRESH_MS } from '../../core-adapter/run-stream/frames/statusLine.ts';
import { ClockIcon, OfflineIcon } from '../design/icons.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { asks, asksOf } from '../page/asks.ts';
import { useStore } from '../state/createStore.ts';
import { useText } from '../words/useWords.ts';
import { duration } from './state/figures.ts';
import type { LiveRun } from './state/liveRun.ts';
import { askedOn, quietOf, statusOf } from './state/statusWords.ts';
import { useSpeech } from './state/useSpeech.ts';
import './StatusLine.css';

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

/** Draws again once a second, for who shows since when. */
function useSeconds(sinceMs: number | null) {
  const [, again] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (sinceMs === null) return;
    const timer = setInterval(again, 1_000);
    return () => clearInterval(timer);
  }, [sinceMs]);
}

const TOLD_FROM_MS = 5_000;

interface StatusLineProps {
  chat: string;
  live: LiveRun;
}

/** The last row of an answer that isn't done: who has the next move, what is under way, and for how long. */
export function StatusLine({ chat, live }: StatusLineProps) {
  const speech = useSpeech();
  const say = useText();
  const { t } = speech;
  const ask = useStore(asks, ({ list }) => asksOf(list, chat)[0]);
  const { outage, turn } = live;
  const device = ask ? null : askedOn(live);
  const waits = turn?.waitingUser;
  const sinceMs = ask?.since ?? (waits ? Date.parse(waits.since) : null);
  const isAsked = !outage && (ask !== undefined || device !== null || Boolean(waits));
  useFreshness(live.statusLine?.atMs);
  useSeconds(isAsked ? sinceMs : null);
  const row = (state: string, icon: ReactNode, text: string, end: string | null) => (
    <p className="StatusLine" data-state={state}>
      {icon}
      <span>{text}</span>
      {end && <span className="StatusLine-time">{end}</span>}
    </p>
  );
  const told = (ms: number) => (ms >= TOLD_FROM_MS ? duration(ms, speech) : null);
  if (isAsked) {
    const what = ask?.what && say(ask.what);
    const text = device ? t.waitsOn(device) : what ? t.waitsFor(what) : t.waitsForYou;
    return row('waits', <ClockIcon size={14} />, text, sinceMs === null ? null : told(Date.now() - sinceMs));
  }
  const { text, elapsedMs } = statusOf(live, speech);
  if (outage) return row('away', <OfflineIcon size={14} />, text, null);
  return row('works', <Spinner size={14} />, text, quietOf(live, speech) ?? told(elapsedMs));
}
