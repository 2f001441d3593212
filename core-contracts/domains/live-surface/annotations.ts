/** Marks that the user or the assistant set on a live surface. */
import {
  amountOf,
  compact,
  firstGiven,
  firstUsable,
  fold,
  isFilled,
  listOf,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { isRecord, type JsonRecord, or, own } from '../../../shared/reading/read.ts';
import { normalizeLiveSurfaceVisibilityPolicy, visibilityOf } from './policy.ts';

export const normalizeLiveSurfaceKind = or(
  vocabulary({
    browser: 'browser_extension browser_cloud',
    page: 'preview preview_browser html',
    image: 'screenshot',
    'vesk-use': 'vesk_use_surface',
    desktop: 'desktop_local',
    artifact: 'file_artifact',
    document: 'doc',
  }),
  'unknown',
);
/** Absent for a word that is not known. */
export const normalizeLiveSurfaceAnnotationTarget = vocabulary({
  region: 'rect rectangle box area',
  element: 'node selector',
  point: 'cursor click',
  viewport: 'screen',
  text: 'quote selection',
});
const creator = vocabulary({ user: 'human', assistant: 'model agent', system: '' }); // assumed

const sentUnit = firstGiven('unit coordinateUnit', fold);

/** Fractions of the surface, or pixels. */
export function inferCoordinateUnit(record: JsonRecord, numbers: readonly number[]): 'ratio' | 'px' {
  const unit = sentUnit(record);
  if (/^(?:ratio|normalized|relative)$/.test(unit)) return 'ratio';
  if (/^(?:px|pixels?)$/.test(unit)) return 'px';
  return numbers.every(number => number >= 0 && number <= 1) ? 'ratio' : 'px';
}

const x = amountOf('x left');
const y = amountOf('y top');
const width = amountOf('width w');
const height = amountOf('height h');

export function normalizeLiveSurfaceAnnotationRect(value: unknown) {
  const record = recordOf(value);
  const rect = { x: x(record), y: y(record), width: width(record), height: height(record) };
  const numbers = Object.values(rect).filter(number => number !== undefined);
  if (numbers.length < 4) return undefined;
  return { ...(rect as { [K in keyof typeof rect]: number }), unit: inferCoordinateUnit(record, numbers) };
}

export function normalizeLiveSurfaceAnnotationPoint(value: unknown) {
  const record = recordOf(value);
  const point = { x: x(record), y: y(record) };
  if (point.x === undefined || point.y === undefined) return undefined;
  return { x: point.x, y: point.y, unit: inferCoordinateUnit(record, [point.x, point.y]) };
}

const viewport = members({
  width,
  height,
  scrollX: amountOf('scrollX'),
  scrollY: amountOf('scrollY'),
  deviceScaleFactor: amountOf('deviceScaleFactor scale'),
  url: 'url currentUrl',
  title: 'title currentTitle',
});
export function normalizeLiveSurfaceAnnotationViewport(value: unknown) {
  const got = viewport(value);
  return isFilled(got) ? got : undefined;
}

const bindingIds = {
  conversationId: 'conversationId',
  threadId: 'threadId',
  sessionId: 'sessionId',
  taskId: 'taskId',
  messageId: 'messageId parentMessageId',
  userId: 'userId',
  dispatchId: 'dispatchId',
  browserThreadId: 'browserThreadId',
} as const;
/** The ids of whatever conversation a record names, which may be none. */
export const conversationIdsOf = members({ ...bindingIds, metadata, raw });
export type LiveSurfaceConversationBinding = ReturnType<typeof conversationIdsOf>;

/** The conversation that something on a surface belongs to. */
export function normalizeLiveSurfaceConversationBinding(value: unknown): LiveSurfaceConversationBinding | undefined {
  const got = conversationIdsOf(value);
  const { metadata, raw: _, ...ids } = got;
  return isFilled(ids) || isFilled(metadata) ? got : undefined;
}

const areaOf = firstGiven('rect region box bounds boundingBox');
const pointOf = firstGiven('point position');
const viewportOf = firstGiven('viewport');

const anchorRecord = members({
  anchorId: 'anchorId id',
  target: firstGiven('target kind type', value => normalizeLiveSurfaceAnnotationTarget(value)),
  surfaceId: 'surfaceId previewId surfaceItemId',
  surfaceKind: firstGiven('surfaceKind kind surfaceType', normalizeLiveSurfaceKind),
  sourceMessageId: 'sourceMessageId messageId',
  artifactId: 'artifactId',
  browserThreadId: 'browserThreadId',
  dispatchId: 'dispatchId',
  url: 'url currentUrl',
  title: 'title currentTitle',
  selector: 'selector elementSelector css',
  elementRef: 'elementRef ref',
  domPath: 'domPath xpath',
  textQuote: 'textQuote quote selectedText',
  rect: record => normalizeLiveSurfaceAnnotationRect(areaOf(record) ?? record),
  point: record => normalizeLiveSurfaceAnnotationPoint(pointOf(record) ?? record),
  viewport: record => normalizeLiveSurfaceAnnotationViewport(viewportOf(record) ?? record),
  metadata,
  raw,
});
const elementNamed = firstUsable('selector elementSelector elementRef ref domPath', words);

/** The place on a surface that something is about; absent when the record names none. */
export function normalizeLiveSurfaceAnnotationAnchor(value: unknown) {
  const got = anchorRecord(value);
  const { anchorId: _, target, surfaceKind: _kind, title: _title, metadata, raw, ...places } = got;
  if (!isFilled(places) && !isFilled(metadata)) return undefined;
  const inferred = () => {
    if (elementNamed(raw) !== undefined) return 'element';
    if (got.rect) return 'region';
    if (got.point) return 'point';
    return got.textQuote === undefined ? 'viewport' : 'text';
  };
  return { ...got, target: target ?? inferred() };
}
export type LiveSurfaceAnchor = NonNullable<ReturnType<typeof normalizeLiveSurfaceAnnotationAnchor>>;

const anchorNamed = firstGiven('anchor annotationAnchor');
const bindingNamed = firstGiven('conversationBinding binding threadBinding');
/** Where a whole context names its conversation. */
export const contextBinding = firstGiven('conversationBinding binding', normalizeLiveSurfaceConversationBinding);

const mark = members({
  id: 'id annotationId',
  note: 'note comment userNote prompt message',
  intent: 'intent editIntent',
  label: 'label title name',
  createdBy: firstGiven('createdBy role', value => creator(value)),
  createdAt: 'createdAt timestamp',
  modelVisible: always(true),
  metadata,
  raw,
});

/** The parts of an id that is made where none was sent. */
export const joinedId = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(':');
export const conversationPart = (binding: LiveSurfaceConversationBinding | undefined): string =>
  binding?.sessionId ?? binding?.threadId ?? binding?.conversationId ?? 'conversation';

/** Null without a place, or without a conversation. */
export function normalizeLiveSurfaceAnnotation(value: unknown, fallbackBinding?: LiveSurfaceConversationBinding) {
  const record = recordOf(value);
  const anchor = normalizeLiveSurfaceAnnotationAnchor(anchorNamed(record) ?? record);
  const conversationBinding =
    normalizeLiveSurfaceConversationBinding(bindingNamed(record) ?? record) ?? fallbackBinding;
  if (!anchor || !conversationBinding) return null;
  const got = mark(record);
  const surface = anchor.surfaceId ?? anchor.artifactId ?? anchor.browserThreadId ?? 'surface';
  const place = anchor.anchorId ?? anchor.selector ?? anchor.elementRef ?? anchor.target;
  return compact({
    ...got,
    id: got.id ?? joinedId(conversationPart(conversationBinding), surface, place, got.createdAt),
    anchor,
    conversationBinding,
    visibility: normalizeLiveSurfaceVisibilityPolicy(visibilityOf(record)),
  });
}
export type LiveSurfaceAnnotation = NonNullable<ReturnType<typeof normalizeLiveSurfaceAnnotation>>;

/** The entries of an input: itself, the first list under these keys that holds any, or a single one. */
export function entriesOf(value: unknown, lists: readonly string[], singles: readonly string[]): unknown[] {
  if (Array.isArray(value)) return value;
  if (!isRecord(value)) return [];
  const sent = lists.map(key => own(value, key)).find(list => Array.isArray(list) && list.length > 0);
  return (
    (sent as unknown[] | undefined) ??
    singles
      .map(key => own(value, key))
      .filter(Boolean)
      .slice(0, 1)
  );
}

export function normalizeLiveSurfaceAnnotations(
  value: unknown,
  fallbackBinding?: LiveSurfaceConversationBinding,
): LiveSurfaceAnnotation[] {
  const binding = contextBinding(recordOf(value)) ?? fallbackBinding;
  const lists = ['annotations', 'liveSurfaceAnnotations', 'live_surface_annotations'];
  return listOf(one => normalizeLiveSurfaceAnnotation(one, binding))(entriesOf(value, lists, ['annotation']));
}

export const shownNumber = (value: number): string => String(Math.round(value * 10_000) / 10_000);

/** "name=value" for what is there. */
export const modelParts = (parts: readonly (readonly [string, string | undefined])[]): string =>
  parts
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}=${value}`)
    .join('; ');

export function formatLiveSurfaceAnnotationForModel({ id, anchor, note, intent }: LiveSurfaceAnnotation): string {
  const { rect, point } = anchor;
  const numbers = (values: number[], unit: string) => `${values.map(shownNumber).join(',')} ${unit}`;
  const parts = modelParts([
    ['id', id],
    ['target', anchor.target],
    ['surface', anchor.surfaceKind === 'unknown' ? undefined : anchor.surfaceKind],
    ['surfaceId', anchor.surfaceId],
    ['artifactId', anchor.artifactId],
    ['url', anchor.url],
    ['selector', anchor.selector],
    ['ref', anchor.elementRef],
    ['quote', anchor.textQuote],
    ['rect', rect && numbers([rect.x, rect.y, rect.width, rect.height], rect.unit)],
    ['point', point && numbers([point.x, point.y], point.unit)],
    ['note', note],
    ['intent', intent],
  ]);
  return `LiveSurfaceAnnotation(${parts})`;
}
