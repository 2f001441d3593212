/**
 * Where content of a conversation comes from. Core registers it beside the content; a field of the same name within the
 * model's own output is never read.
 */
import {
  CONTENT_PROVENANCE_FALLBACK_ORIGINS,
  CONTENT_PROVENANCE_KINDS,
  CONTENT_PROVENANCE_LIMITS,
  CONTENT_PROVENANCE_PARTS,
  CONTENT_PROVENANCE_RESOLUTIONS,
  CONTENT_PROVENANCE_TRANSFORMS,
  CONTENT_SOURCE_REF,
} from '../../../core-contracts/conversation-facts/contentProvenance.ts';
import { CONTENT_PROVENANCE_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  isRecord,
  type JsonRecord,
  list,
  orNull,
  own,
  type Read,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { code, int, like, oneOf } from '../../../shared/reading/values.ts';
import { fullTime, items } from '../../fact-forms/forms.ts';
import { withMessageFacts, withoutMessageKeys } from '../../fact-forms/messageExtras.ts';
import { observation } from '../../fact-forms/observation.ts';

export {
  CONTENT_PROVENANCE_FALLBACK_ORIGINS,
  CONTENT_PROVENANCE_KINDS,
  CONTENT_PROVENANCE_LIMITS,
  CONTENT_PROVENANCE_PARTS,
  CONTENT_PROVENANCE_RESOLUTIONS,
  CONTENT_PROVENANCE_STEP_ID,
  CONTENT_PROVENANCE_TRANSFORMS,
};

const limits = CONTENT_PROVENANCE_LIMITS;
const identifier = code(512);
const template = like(/^[A-Za-z0-9_.:@/-]{1,160}$/);
const sourceRef = like(CONTENT_SOURCE_REF, 400);
const prefixedDigest = like(/^(?:sha256:)?[0-9a-f]{64}$/);
const digest = (value: unknown): string | null => prefixedDigest(value)?.slice(-64) ?? null;
const itself = (value: unknown) => value;

const plain = record({
  kind: oneOf(CONTENT_PROVENANCE_KINDS),
  callId: orNull(identifier),
  field: orNull(like(/^[A-Za-z0-9_.:[\]-]{1,200}$/)),
  stepKey: orNull(code(160)),
  attempt: orNull(int(0, 10_000)),
  resolution: orNull(oneOf(CONTENT_PROVENANCE_RESOLUTIONS)),
  toolCallId: orNull(identifier),
  templateKey: orNull(template),
  templateVersion: orNull(template),
  inputs: items(identifier, { keep: limits.inputs, by: itself }),
  transforms: items(oneOf(CONTENT_PROVENANCE_TRANSFORMS), { keep: limits.transforms, by: itself }),
  sourceDigest: digest,
  fallbackOrigin: orNull(oneOf(CONTENT_PROVENANCE_FALLBACK_ORIGINS)),
});
export type AssistantContentProvenance = Read<typeof plain> & { sourceRef?: string | null };

export function readContentProvenance(value: unknown): AssistantContentProvenance | null {
  const read = plain(value);
  if (!read) return null;
  const sent = value as JsonRecord;
  if (!Object.hasOwn(sent, 'sourceRef')) return read;
  const hasSource = read.kind === 'tool' || read.kind === 'deterministic';
  return { ...read, sourceRef: hasSource ? (sourceRef(sent.sourceRef) ?? null) : null };
}

export type ContentProvenanceSourceRef =
  | { kind: 'skill'; ref: string; name: string; digest: string }
  | { kind: 'mcp'; ref: string; serverId: string; tool: string; toolVersion: string };

export function parseContentProvenanceSourceRef(value: unknown): ContentProvenanceSourceRef | null {
  const ref = sourceRef(value);
  const parts = ref && CONTENT_SOURCE_REF.exec(ref)?.groups;
  if (!parts) return null;
  const { name, serverId = '', tool = '', digest = '' } = parts;
  return name === undefined
    ? { kind: 'mcp', ref, serverId, tool, toolVersion: digest }
    : { kind: 'skill', ref, name, digest };
}

/** Characters from the first up to, and without, the second; they count as the text's own length does. */
export type ContentRange = readonly [from: number, to: number];
const range = where(list(int(0, limits.contentChars), 2, 2), ([from = 0, to = 0]) => from < to);

export interface AssistantMessageProvenance {
  v: 1;
  segments: (AssistantContentProvenance & { range: ContentRange })[];
  contentDigest: string | null;
  complete?: boolean;
}

/** One segment that does not fit the text costs all of them: the ranges describe another text then. */
export function readMessageContentProvenance(
  value: unknown,
  contentLength?: number,
): AssistantMessageProvenance | null {
  if (!isRecord(value) || value.v !== 1 || !Array.isArray(value.segments)) return null;
  const { segments: sent, complete } = value;
  if (sent.length === 0 || sent.length > limits.segments) return null;
  const segments: AssistantMessageProvenance['segments'] = [];
  let end = 0;
  for (const one of sent) {
    const provenance = readContentProvenance(one);
    const [from, to] = (provenance && range(one.range)) ?? [];
    if (!provenance || from === undefined || to === undefined || from < end) return null;
    if (contentLength !== undefined && to > contentLength) return null;
    segments.push({ ...provenance, range: [from, to] });
    end = to;
  }
  const named = value.contentLength;
  if (contentLength !== undefined && Number.isInteger(named) && named !== contentLength) return null;
  return {
    v: 1,
    segments,
    contentDigest: digest(value.contentDigest),
    ...(typeof complete === 'boolean' && { complete }),
  };
}

/** The parts of a text of which nobody said where they come from. */
export function messageProvenanceGaps(provenance: AssistantMessageProvenance, contentLength: number): ContentRange[] {
  const gaps: ContentRange[] = [];
  let cursor = 0;
  for (const { range } of provenance.segments) {
    if (range[0] > cursor) gaps.push([cursor, range[0]]);
    cursor = Math.max(cursor, range[1]);
  }
  if (cursor < contentLength) gaps.push([cursor, contentLength]);
  return gaps;
}

export type ContentProvenanceTarget =
  | { kind: 'event'; eventId: string }
  | { kind: 'segment'; segmentId: string }
  | { kind: 'component'; componentId: string }
  | { kind: 'message'; messageId: string }
  /** `eventId` is the fact that ended the run. */
  | { kind: 'closure'; eventId: string | null };

export function contentProvenanceTargetKey(target: ContentProvenanceTarget): string {
  switch (target.kind) {
    case 'event':
      return `event:${target.eventId}`;
    case 'segment':
      return `segment:${target.segmentId}`;
    case 'component':
      return `component:${target.componentId}`;
    case 'message':
      return `message:${target.messageId}`;
    case 'closure':
      return `closure:${target.eventId ?? ''}`;
  }
}

/** What a fact describes, and the other keys under which it is found. */
function readTarget(payload: JsonRecord): { target: ContentProvenanceTarget; aliases: string[] } | null {
  const sent = isRecord(payload.target) ? payload.target : payload;
  const idOf = (...keys: string[]) => keys.map(key => identifier(own(sent, key))).find(Boolean) ?? null;
  const eventId = idOf('eventId', 'targetEventId');
  if (sent.kind === 'closure' || payload.targetKind === 'closure' || sent.field === 'closure') {
    return { target: { kind: 'closure', eventId }, aliases: eventId ? [`closure:${eventId}`] : [] };
  }
  const messageId = idOf('messageId', 'targetMessageId');
  const componentId = idOf('componentId');
  const segmentId = idOf('segmentId');
  const message = messageId ? { target: { kind: 'message' as const, messageId }, aliases: [] } : null;
  if (message && (isRecord(payload.message) || Array.isArray(payload.segments))) return message;
  const targets = {
    event: eventId && { kind: 'event' as const, eventId },
    component: componentId && { kind: 'component' as const, componentId },
    segment: segmentId && { kind: 'segment' as const, segmentId },
  };
  const target = targets.component || targets.segment || targets.event;
  if (!target) return message;
  const named = [targets.event, targets.component, targets.segment].filter(found => found !== '' && found !== null);
  return { target, aliases: named.map(contentProvenanceTargetKey) };
}

const part = oneOf(CONTENT_PROVENANCE_PARTS);
const entries = items(
  record({
    part,
    index: orNull(int(0, 63)),
    provenance: (value: unknown) => readContentProvenance(value) ?? undefined,
  }),
  { look: 64 },
);
export type ContentProvenanceEntry = Read<typeof entries>[number];

export interface ContentProvenanceFact {
  target: ContentProvenanceTarget;
  aliases: string[];
  provenance: AssistantContentProvenance | null;
  structure: AssistantContentProvenance | null;
  fallback: AssistantContentProvenance | null;
  entries: ContentProvenanceEntry[];
  message: AssistantMessageProvenance | null;
}

export function readContentProvenanceFactPayload(payload: unknown): ContentProvenanceFact | null {
  const found = isRecord(payload) ? readTarget(payload) : null;
  if (!isRecord(payload) || !found) return null;
  const read = entries(payload.entries) ?? [];
  const first = (wanted: ContentProvenanceEntry['part']) =>
    read.find(entry => entry.part === wanted)?.provenance ?? null;
  const single =
    read.length > 0 ? null : readContentProvenance(isRecord(payload.provenance) ? payload.provenance : payload);
  const ownFallback = (): AssistantContentProvenance | null => {
    if (!single?.fallbackOrigin) return null;
    return single.fallbackOrigin === 'system_default' ? { ...single, kind: 'system_template' } : single;
  };
  const { segments, contentDigest } = payload;
  const ranges = isRecord(payload.message) ? payload.message : { v: 1, segments, contentDigest };
  const fact = {
    ...found,
    provenance: single ?? first('content') ?? first('commentary'),
    structure: first('structure'),
    fallback: first('fallbackText') ?? ownFallback(),
    entries: read,
    message: found.target.kind === 'message' ? readMessageContentProvenance(ranges) : null,
  };
  const isEmpty = !fact.provenance && !fact.structure && !fact.fallback && read.length === 0 && !fact.message;
  return isEmpty ? null : fact;
}

/** What the snapshot of a run tells of its content; null when it is neither a list nor a snapshot of this kind. */
export function readRunProvenanceSnapshotList(value: unknown): ContentProvenanceFact[] | null {
  const facts: ContentProvenanceFact[] = [];
  const add = (payload: unknown) => {
    const fact = facts.length < limits.snapshot ? readContentProvenanceFactPayload(payload) : null;
    if (fact) facts.push(fact);
  };
  const addAll = (sent: unknown) => {
    if (!Array.isArray(sent)) return;
    for (const one of sent.slice(0, limits.snapshot)) add(isRecord(one) && isRecord(one.payload) ? one.payload : one);
  };
  if (Array.isArray(value)) addAll(value);
  else if (isRecord(value) && value.v === 1) {
    const { message } = value;
    if (isRecord(message) && identifier(message.messageId)) {
      const { messageId, ...ranges } = message;
      add({ target: { messageId }, message: ranges });
    }
    addAll(value.facts);
    addAll(value.derived);
  } else return null;
  return facts;
}

/** The step that registers provenance, exactly as it came. */
export const parseAssistantRunContentProvenanceEvent = observation({
  stepIds: [CONTENT_PROVENANCE_STEP_ID],
  keys: 'open',
  id: identifier,
  time: fullTime,
  payload: (value): JsonRecord | undefined =>
    readContentProvenanceFactPayload(value) ? (value as JsonRecord) : undefined,
  result: 'same',
});

export interface WithheldMessageProvenance<Body> {
  body: Body;
  byMessageId: ReadonlyMap<string, AssistantMessageProvenance>;
  /** How many messages had a provenance that was not kept. */
  dropped: number;
}

export function withholdConversationMessageProvenance<Body>(body: Body): WithheldMessageProvenance<Body> {
  const byMessageId = new Map<string, AssistantMessageProvenance>();
  let dropped = 0;
  const rest = withoutMessageKeys(body, ['provenance', 'metadata'], (message, messageId) => {
    const { metadata, content } = message;
    const sent = Object.hasOwn(message, 'provenance')
      ? message.provenance
      : isRecord(metadata)
        ? own(metadata, 'provenance')
        : undefined;
    if (sent === undefined) return;
    const length = typeof content === 'string' ? content.length : 0;
    const read = message.role === 'assistant' ? readMessageContentProvenance(sent, length) : null;
    if (read && messageId !== null) byMessageId.set(messageId, read);
    else dropped++;
  });
  return { body: rest, byMessageId, dropped };
}

export const restoreConversationMessageProvenance = <Message extends { messageId: string }>(
  messages: readonly Message[],
  { byMessageId }: Pick<WithheldMessageProvenance<unknown>, 'byMessageId'>,
): Message[] =>
  withMessageFacts(messages, messageId => {
    const contentProvenance = byMessageId.get(messageId);
    return contentProvenance && { contentProvenance };
  });
