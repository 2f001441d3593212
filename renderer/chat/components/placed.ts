/** Which components stand in a reply, and where: those that Core has committed, and those that are still being written. */
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import type { UiComponentLiveDraft } from '../../../core-adapter/ui-components/componentDrafts.ts';
import {
  readUiComponentFactPayload,
  readUiComponentRejectedPayload,
  type UiComponentFact,
  type UiComponentRejectedFact,
  type UiComponentSnapshotFact,
  uiComponentEventKind,
} from '../../../core-adapter/ui-components/componentFacts.ts';

type Told = Pick<AssistantRunEvent, 'eventId' | 'seq' | 'payload'> | UiComponentSnapshotFact;

export type PlacedComponent = { id: string; ordinal: number; after: number | null } & (
  | { kind: 'shown'; fact: UiComponentFact }
  | { kind: 'rejected'; fact: UiComponentRejectedFact }
  | { kind: 'growing'; draft: UiComponentLiveDraft }
);

/**
 * An event never changes, and a component may hold thousands of rows: each is read once. The same event comes again with the
 * pages of the history, and must not have its component drawn anew.
 */
const read = new WeakMap<object, PlacedComponent | null>();
const readById = new Map<string, PlacedComponent>();
const MOST_KNOWN = 200;

function placedBy(event: Told): PlacedComponent | null {
  // What does not read is null, and looked up no further.
  const known = read.has(event) ? read.get(event) : readById.get(event.eventId);
  if (known !== undefined) return known;
  const kind = uiComponentEventKind(event);
  const shown = kind === 'component' ? readUiComponentFactPayload(event.payload) : null;
  const rejected = kind === 'rejected' ? readUiComponentRejectedPayload(event.payload) : null;
  let placed: PlacedComponent | null = null;
  if (shown) {
    const { componentId: id, ordinal, envelope } = shown;
    placed = { kind: 'shown', id, ordinal, after: envelope.placement?.afterParagraph ?? null, fact: shown };
  } else if (rejected) {
    const { componentId: id, ordinal, placement } = rejected;
    placed = { kind: 'rejected', id, ordinal, after: placement?.afterParagraph ?? null, fact: rejected };
  }
  read.set(event, placed);
  if (placed) readById.set(event.eventId, placed);
  if (readById.size > MOST_KNOWN) readById.delete(readById.keys().next().value!);
  return placed;
}

export interface ComponentSources {
  /** Of the run, and of the pages of the history: both may name the same ones. */
  events: readonly AssistantRunEvent[];
  facts: readonly UiComponentSnapshotFact[];
  drafts: readonly UiComponentLiveDraft[];
}

/** In the order in which they stand. Of one component the newest that Core has said holds. */
export function placedComponents({ events, facts, drafts }: ComponentSources): PlacedComponent[] {
  const all = new Map<string, { seq: number; placed: PlacedComponent }>();
  for (const event of [...facts, ...events]) {
    const placed = placedBy(event);
    if (placed && (all.get(placed.id)?.seq ?? -1) < event.seq) all.set(placed.id, { seq: event.seq, placed });
  }
  const growing = drafts
    .filter(({ componentId }) => !all.has(componentId))
    .map((draft): PlacedComponent => {
      const { componentId: id, ordinal, afterParagraph: after } = draft;
      return { kind: 'growing', id, ordinal, after, draft };
    });
  const place = ({ after }: PlacedComponent) => after ?? Number.POSITIVE_INFINITY;
  return [...[...all.values()].map(({ placed }) => placed), ...growing].sort(
    (a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)) || a.ordinal - b.ordinal,
  );
}
