/** What a run did, as the list under its reply shows it: steps with what belongs to them, folded where they repeat. */
import { sameJson } from '../../../shared/json.ts';

export { runTimelineMarkdown } from './runTimelineMarkdown.ts';

export type RunTimelineStatus = 'pending' | 'running' | 'waiting' | 'done' | 'failed' | 'cancelled' | 'skipped';

export interface RunTimelineEntry {
  /** Facts with one key tell of the same step or tool: that it started, then how it ended. */
  readonly key: string;
  /** The step that the entry belongs to. */
  readonly parentKey: string | null;
  /** Among others `step`, `reflection`, `observe`, `command`, `file` and `screenshot`. */
  readonly kind: string;
  readonly status: RunTimelineStatus;
  readonly evidence: readonly { readonly kind: string }[];
  readonly origin?: unknown;
  readonly sort: {
    /** Null until Core has stored the fact. */
    readonly seq: number | null;
    readonly segment?: number;
    readonly arrival: number;
  };
  /** In milliseconds since the epoch. */
  readonly at: { readonly startedAtMs?: number; readonly endedAtMs?: number };
}

export interface RunTimelineNode<Entry extends RunTimelineEntry = RunTimelineEntry> {
  readonly entry: Entry;
  readonly children: readonly RunTimelineNode<Entry>[];
}

const ascending = (left: number, right: number) => (left < right ? -1 : left > right ? 1 : 0);
const finite = (value: number | null | undefined, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;
/** What Core has not stored yet is the latest. */
const position = ({ sort }: RunTimelineEntry) => finite(sort.seq, Number.POSITIVE_INFINITY);

export const compareRunTimelineEntries = (left: RunTimelineEntry, right: RunTimelineEntry): number =>
  ascending(position(left), position(right)) ||
  finite(left.sort.segment, -1) - finite(right.sort.segment, -1) ||
  left.sort.arrival - right.sort.arrival;

const minSeq = (left: number | null, right: number | null) =>
  left === null || right === null ? (left ?? right) : Math.min(left, right);

/** The later fact, at the place and with the start of the earlier one. */
function joined<Entry extends RunTimelineEntry>(held: Entry, later: Entry): Entry {
  const startedAtMs = held.at.startedAtMs ?? later.at.startedAtMs;
  const endedAtMs = later.at.endedAtMs ?? held.at.endedAtMs;
  return {
    ...later,
    sort: {
      ...later.sort,
      seq: minSeq(held.sort.seq, later.sort.seq),
      arrival: Math.min(held.sort.arrival, later.sort.arrival),
    },
    at: { ...(startedAtMs !== undefined && { startedAtMs }), ...(endedAtMs !== undefined && { endedAtMs }) },
  };
}

/** The steps in order, each with the entries that belong to it. Nothing is nested deeper than that. */
export function buildRunTimelineTree<Entry extends RunTimelineEntry>(
  entries: readonly Entry[],
): RunTimelineNode<Entry>[] {
  const merged = new Map<string, Entry>();
  for (const entry of entries) {
    const held = merged.get(entry.key);
    merged.set(entry.key, held ? joined(held, entry) : entry);
  }
  const inOrder = [...merged.values()].sort(compareRunTimelineEntries);
  const nodes = new Map(inOrder.map(entry => [entry.key, { entry, children: [] as RunTimelineNode<Entry>[] }]));
  const roots: RunTimelineNode<Entry>[] = [];
  for (const node of nodes.values()) {
    const { key, parentKey } = node.entry;
    const parent = parentKey && parentKey !== key ? nodes.get(parentKey) : undefined;
    (parent && !parent.entry.parentKey ? parent.children : roots).push(node);
  }
  return roots;
}

export type RunTimelineFoldItem<Entry extends RunTimelineEntry, Group> =
  | { type: 'entry'; node: RunTimelineNode<Entry> }
  | {
      type: 'group';
      key: string;
      group: Group;
      nodes: RunTimelineNode<Entry>[];
      status: 'done';
      /** Where the entries came from, each origin once. */
      origins: unknown[];
    }
  | { type: 'filmstrip'; key: string; nodes: RunTimelineNode<Entry>[]; evidence: Entry['evidence'][number][] };

export interface RunTimelineFoldOptions<Entry, Group> {
  /** How many entries in a row make a group. */
  minimum?: number;
  /** What the entry has in common with others; nothing for one that always stands alone. */
  groupOf: (entry: Entry) => Group | null | undefined;
}

/** A group is shown as done, so that only what ended well may vanish in it. */
const runTimelineEntryFoldable = ({ status }: RunTimelineEntry) => status === 'done';

function originsOf(nodes: readonly RunTimelineNode[]): unknown[] {
  const origins: unknown[] = [];
  for (const { origin } of nodes.map(({ entry }) => entry)) {
    if (origin !== undefined && origin !== null && !origins.some(known => sameJson(known, origin)))
      origins.push(origin);
  }
  return origins;
}

/** Entries of one group in a row become one item, and so do screenshots. */
export function foldRunTimeline<Entry extends RunTimelineEntry, Group>(
  nodes: readonly RunTimelineNode<Entry>[],
  { minimum = 2, groupOf }: RunTimelineFoldOptions<Entry, Group>,
): RunTimelineFoldItem<Entry, Group>[] {
  const items: RunTimelineFoldItem<Entry, Group>[] = [];
  const needed = Math.max(2, minimum);
  let run: { group: Group | null; nodes: RunTimelineNode<Entry>[] } = { group: null, nodes: [] };
  let strip: RunTimelineNode<Entry>[] = [];

  const closeRun = () => {
    const { group, nodes } = run;
    const [first] = nodes;
    if (first && group !== null && nodes.length >= needed) {
      const key = `group:${first.entry.key}`;
      items.push({ type: 'group', key, group, nodes, status: 'done', origins: originsOf(nodes) });
    } else items.push(...nodes.map(node => ({ type: 'entry' as const, node })));
    run = { group: null, nodes: [] };
  };
  const closeStrip = () => {
    const [first] = strip;
    if (!first) return;
    const evidence = strip.flatMap(({ entry }) => entry.evidence);
    items.push({ type: 'filmstrip', key: `filmstrip:${first.entry.key}`, nodes: strip, evidence });
    strip = [];
  };

  for (const node of nodes) {
    if (node.entry.kind === 'screenshot') {
      closeRun();
      strip.push(node);
      continue;
    }
    closeStrip();
    const group = (runTimelineEntryFoldable(node.entry) ? groupOf(node.entry) : null) ?? null;
    if (group === null || group !== run.group) closeRun();
    run.group = group;
    run.nodes.push(node);
  }
  closeRun();
  closeStrip();
  return items;
}

/** How far from its end the list still counts as scrolled to the end. */
export const RUN_TIMELINE_FOLLOW_THRESHOLD_PX = 48;

export interface RunTimelineFollowState {
  readonly following: boolean;
  /** How many entries came since the user scrolled away. */
  readonly unseen: number;
}
export type RunTimelineFollowEvent =
  | { type: 'user_scroll'; distanceFromBottom: number }
  | { type: 'entries_added'; count: number }
  | { type: 'jump_latest' };

/** Whether the list goes along with its newest entry; the very same state when nothing changes. */
export function reduceRunTimelineFollow(
  state: RunTimelineFollowState,
  event: RunTimelineFollowEvent,
): RunTimelineFollowState {
  const atEnd = state.following && state.unseen === 0 ? state : { following: true, unseen: 0 };
  switch (event.type) {
    case 'user_scroll':
      if (event.distanceFromBottom <= RUN_TIMELINE_FOLLOW_THRESHOLD_PX) return atEnd;
      return state.following ? { following: false, unseen: 0 } : state;
    case 'entries_added':
      if (event.count <= 0 || state.following) return state;
      return { following: false, unseen: state.unseen + event.count };
    case 'jump_latest':
      return atEnd;
    default:
      return state;
  }
}

const countOrNull = (count: number) => (count > 0 ? count : null);
const amountOrNull = (amount: number | null | undefined) => {
  const known = finite(amount, -1);
  return known >= 0 ? known : null;
};

/** The run in numbers; null for what there is none of, or what nobody told. */
export function summarizeRunTimeline(
  entries: readonly RunTimelineEntry[],
  run: { elapsedMs?: number | null; spentMicroUsd?: number | null } = {},
) {
  const latest = [...new Map(entries.map(entry => [entry.key, entry])).values()];
  const countOf = (test: (entry: RunTimelineEntry) => boolean) => countOrNull(latest.filter(test).length);
  const ofKind = (kind: string) => countOf(entry => entry.kind === kind);
  const evidence = latest.flatMap(entry => entry.evidence);
  return {
    steps: countOf(entry => entry.kind === 'step' && entry.parentKey === null),
    reflections: ofKind('reflection'),
    observed: ofKind('observe'),
    screenshots: countOrNull(evidence.filter(item => item.kind === 'screenshot').length),
    commands: ofKind('command'),
    files: ofKind('file'),
    failed: countOf(entry => entry.status === 'failed'),
    elapsedMs: amountOrNull(run.elapsedMs),
    spentMicroUsd: amountOrNull(run.spentMicroUsd),
  };
}
