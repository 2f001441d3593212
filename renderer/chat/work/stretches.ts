/** Steps of one kind in a row are one line, so that routine folds. What was allowed, refused or broken never does. */
import { foldRunTimeline } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import { listed } from '../../words/joined.ts';
import { duration } from '../state/figures.ts';
import type { Line, LineIcon, Speech, StepPart, WorkEntry } from '../state/lines.ts';

export interface Stretch {
  type: 'stretch';
  /** Of its first step: the line stays the same one while it grows. */
  key: string;
  /** All that it opens to, also what was only looked at or thought. */
  inside: readonly WorkEntry[];
}
export type WorkItem = { type: 'entry'; entry: WorkEntry; isKept: boolean } | Stretch;

const partOf = ({ view }: WorkEntry): StepPart | undefined => (view.type === 'line' ? view.part : undefined);
const isThought = ({ view }: WorkEntry) => view.type === 'line' && view.icon === 'thinking';
/** One that waits for the person's leave may still become routine. */
const isOpen = ({ status, at }: WorkEntry) =>
  status === 'running' || (status === 'waiting' && at.endedAtMs === undefined);
const isRoutine = (entry: WorkEntry) => !partOf(entry)?.isConfirmed && (entry.status === 'done' || isOpen(entry));

/** Neighbours of one kind. A thought belongs to the step before it. */
function runsOf(entries: readonly WorkEntry[]): (readonly WorkEntry[])[] {
  const runs: WorkEntry[][] = [];
  let kind: StepPart['kind'] | undefined;
  for (const entry of entries) {
    const own = isThought(entry) ? kind : partOf(entry)?.kind;
    if (own !== undefined && own === kind) runs.at(-1)!.push(entry);
    else runs.push([entry]);
    kind = own;
  }
  return runs;
}

function itemsOf(run: readonly WorkEntry[]): WorkItem[] {
  const first = run.findIndex(isRoutine);
  const kept = (entry: WorkEntry): WorkItem => ({ type: 'entry', entry, isKept: run.length > 1 });
  if (first < 0) return run.map(kept);
  const rest = run.slice(first);
  const nodes = rest.filter(isRoutine).map(entry => ({ entry: { ...entry, status: 'done' as const }, children: [] }));
  const own = new Map(run.map(entry => [entry.key, entry]));
  const folded = foldRunTimeline(nodes, { groupOf: () => true }).flatMap((item): WorkItem[] => {
    if (item.type === 'entry') return [{ type: 'entry', entry: own.get(item.node.entry.key)!, isKept: false }];
    const inside = item.nodes.map(({ entry }) => own.get(entry.key)!);
    return [{ type: 'stretch', key: inside[0]!.key, inside }];
  });
  return [...run.slice(0, first).map(kept), ...folded, ...rest.filter(entry => !isRoutine(entry)).map(kept)];
}

export const workItems = (entries: readonly WorkEntry[]): readonly WorkItem[] => runsOf(entries).flatMap(itemsOf);

/** What it opens to, as many as it counts: a look with nothing to show is a part of the act that it was for. */
export function listedIn({ inside }: Stretch): readonly WorkEntry[] {
  if (!inside.some(entry => partOf(entry) && !partOf(entry)?.isLook)) return inside;
  return inside.filter(entry => !partOf(entry)?.isLook || lineOf(entry).details.length > 0);
}

export interface StretchLine {
  icon: LineIcon;
  title: string;
  quote?: string | undefined;
  about?: string | undefined;
  end?: string | undefined;
  /** The one step that it counts, whose own words it keeps. */
  only?: WorkEntry;
}

/** Shorter times tell nobody anything. */
const TOLD_FROM_MS = 2_000;
export const timeTold = (ms: number, speech: Speech) => (ms >= TOLD_FROM_MS ? duration(ms, speech) : undefined);

const lineOf = (entry: WorkEntry) => entry.view as Line;
/** So many places are named at most. */
const NAMED = 4;

/** What, where, how many and how long. `now` is what the last line of a growing answer says; undefined for all others. */
export function stretchLine({ inside }: Stretch, speech: Speech, now?: string): StretchLine {
  const { t, language } = speech;
  const steps = inside.filter(entry => partOf(entry));
  const acts = steps.filter(entry => !partOf(entry)!.isLook);
  const counted = acts.length > 0 ? acts : steps;
  const newest = counted.at(-1)!;
  const { kind } = partOf(newest)!;
  const from = steps[0]!.at.startedAtMs;
  const to = steps.at(-1)!.at.endedAtMs;
  const time = from !== undefined && to !== undefined ? timeTold(to - from, speech) : undefined;
  if (counted.length === 1) {
    const { icon, title, quote, about } = lineOf(newest);
    return { icon, title, quote, about, end: time, only: newest };
  }
  const places = new Set(steps.flatMap(entry => partOf(entry)!.where ?? []));
  const where = listed([...places].slice(-NAMED), language);
  const count = counted.length;
  const joined = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join(' · ') || undefined;
  switch (kind) {
    case 'command':
      return { icon: kind, title: t.manyCommand(count), about: joined(where), end: time };
    case 'file':
      return { icon: kind, title: t.manyFile(count), about: joined(where), end: time };
    case 'web': {
      const pages = counted.filter(entry => lineOf(entry).icon !== 'search').length;
      if (pages === count) return { icon: kind, title: t.manyWeb(count), about: joined(where), end: time };
      return { icon: 'search', title: t.toolSearch, about: pages > 0 ? t.webPages(pages) : joined(where), end: time };
    }
    default: {
      const isGoingOn = now !== undefined;
      const { title, quote } = lineOf(newest);
      const isAct = isGoingOn && (quote ?? title) !== now;
      return {
        icon: kind,
        title: kind === 'browser' ? (isGoingOn ? t.usingBrowser : t.usedBrowser) : t.usedDesktop,
        quote: isAct ? quote : undefined,
        about: joined(where, isAct && !quote && title),
        end: joined(t.countSteps(count), !isGoingOn && time),
      };
    }
  }
}
