/**
 * How the window talks with a previewed page in which the person points at a part to have it changed. The page is
 * anybody's: what it sends is read here before anything uses it, and what does not read is dropped.
 */
import {
  isRecord,
  type JsonRecord,
  list,
  optional,
  orNull,
  own,
  type Read,
  record,
} from '../../shared/reading/read.ts';
import { any, bool, count, int, is, like, number, oneOf, text } from '../../shared/reading/values.ts';

/** In Core's order: both sides compare the table as text. */
export const VESK_SURFACE_BRIDGE_PROTOCOL_V2 = Object.freeze({
  productSource: 'vesk.brell.live_surface.v2',
  pageSource: 'vesk.core.live_surface.v2',
  legacyProductSource: 'vesk.brell.live_surface.v1',
  legacyPageSource: 'vesk.core.live_surface.v1',
  productMessages: Object.freeze(['connect', 'select', 'clear', 'editing'] as const),
  editMessages: Object.freeze(['edit.begin', 'edit.preview', 'edit.rollback', 'edit.end'] as const),
  geometryProductMessages: Object.freeze(['scroll.restore'] as const),
  geometryPageMessages: Object.freeze(['selection.rect', 'scroll'] as const),
  geometryMessagesPerSecond: 30,
  pageMessages: Object.freeze(['ready', 'selection', 'exit', 'edit.ack'] as const),
  readyProtocolVersion: 2,
  previewHtmlChars: 262_144,
  failedOutlineMs: 2_000,
} as const);
const PROTOCOL = VESK_SURFACE_BRIDGE_PROTOCOL_V2;
export type LiveSurfaceProtocol = 1 | 2;

export const VESK_SURFACE_BRIDGE_ACK_REASONS_V2 = Object.freeze([
  ...(['ok', 'not_connected', 'unsupported_version', 'invalid'] as const),
  ...(['selector_unresolved', 'too_large', 'not_editing', 'busy'] as const),
]);
export const LIVE_SURFACE_EDIT_HTML_LIMIT = PROTOCOL.previewHtmlChars;
export const LIVE_SURFACE_EDIT_END_STATUSES = Object.freeze(['success', 'failed', 'cancelled'] as const);
export const LIVE_SURFACE_REGION_HITS_MAX = 12;

/** Of the element that is edited. */
const editSelector = like(/^[^\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]+$/, 512);
const regionSelector = like(/^[^\u0000-\u001f\u007f]+$/, 512);
const ratio = number(0, 1);
const rect = record({ x: ratio, y: ratio, width: ratio, height: ratio });
export type LiveSurfaceRect = Read<typeof rect>;
const readRect = orNull(rect);

/** The rectangle of something that can be seen, in shares of the page's view. */
export function parseLiveSurfaceRect(value: unknown): LiveSurfaceRect | null {
  const found = readRect(value);
  const isSeen = found && found.width > 0 && found.height > 0;
  return isSeen && found.x + found.width <= 1.001 && found.y + found.height <= 1.001 ? found : null;
}

const region = record({ selector: regionSelector, hits: list(regionSelector, LIVE_SURFACE_REGION_HITS_MAX, 1), rect });
export type LiveSurfaceRegion = Read<typeof region>;
export const parseLiveSurfaceRegion = orNull(region);

const size = int(1, 32_768);
const offset = number(-10_000_000, 10_000_000);
const selection = orNull(
  record({
    kind: oneOf(['element', 'region']),
    selector: text(512, 0),
    text: text(1_200, 0),
    rect: any,
    viewport: record({ width: size, height: size, scrollX: offset, scrollY: offset }),
    tagName: optional(like(/^(?:[a-z][a-z0-9-]{0,63})?$/)),
    role: optional(like(/^[a-z]{0,32}$/)),
  }),
);
export interface LiveSurfaceSelection
  extends Omit<NonNullable<ReturnType<typeof selection>>, 'rect' | 'tagName' | 'role'> {
  rect: LiveSurfaceRect;
  tagName?: string;
  role?: string;
  region?: LiveSurfaceRegion;
}

export function parseLiveSurfaceSelection(value: unknown): LiveSurfaceSelection | null {
  const read = selection(value);
  const place = read && parseLiveSurfaceRect(read.rect);
  if (!read || !place || !isRecord(value)) return null;
  const { tagName, role, ...rest } = read;
  const found = { ...rest, rect: place };
  if (read.kind === 'element') {
    return read.selector === '' ? null : { ...found, ...(tagName && { tagName }), ...(role && { role }) };
  }
  if (read.selector !== '' || read.text !== '' || tagName !== undefined || role !== undefined) return null;
  const covered = parseLiveSurfaceRegion(own(value, 'region'));
  return { ...found, ...(covered && { region: covered }) };
}

const scroll = orNull(record({ x: optional(ratio), y: ratio }));
export function parseLiveSurfaceScroll(value: unknown): { x: number; y: number } | null {
  const read = scroll(value);
  return read && { x: read.x ?? 0, y: read.y };
}

const edited = { editId: like(/^[A-Za-z0-9_-]{8,64}$/), selector: editSelector };
const COMMANDS = {
  'edit.begin': record({ type: is('edit.begin'), ...edited }),
  'edit.rollback': record({ type: is('edit.rollback'), ...edited }),
  'edit.preview': record({
    ...{ type: is('edit.preview'), ...edited, seq: count },
    ...{ html: text(LIVE_SURFACE_EDIT_HTML_LIMIT, 0), final: bool },
  }),
  'edit.end': record({ type: is('edit.end'), ...edited, status: oneOf(LIVE_SURFACE_EDIT_END_STATUSES) }),
};
export type LiveSurfaceEditCommand = {
  [T in keyof typeof COMMANDS]: Read<(typeof COMMANDS)[T]>;
}[keyof typeof COMMANDS];

export function liveSurfaceEditCommand(input: unknown): LiveSurfaceEditCommand | null {
  const type = isRecord(input) ? own(input, 'type') : null;
  if (typeof type !== 'string' || !Object.hasOwn(COMMANDS, type)) return null;
  return COMMANDS[type as keyof typeof COMMANDS](input) ?? null;
}

/** As it goes to the page: an edit that was cancelled ends there like one that failed. */
export function liveSurfaceEditMessage(input: unknown, seq: number): JsonRecord | null {
  const command = liveSurfaceEditCommand(input);
  if (!command) return null;
  const { type, selector } = command;
  if (command.type === 'edit.preview') return { type, selector, html: command.html, seq };
  if (command.type !== 'edit.end') return { type, selector, seq };
  return { type, selector, status: command.status === 'success' ? 'success' : 'failed', seq };
}

const OPERATIONS = ['begin', 'preview', 'rollback', 'end'] as const;
const ackReason = orNull(oneOf(VESK_SURFACE_BRIDGE_ACK_REASONS_V2));
const ackSeq = orNull(count);

export function parseLiveSurfaceEditAck(value: unknown) {
  if (!isRecord(value)) return null;
  const [type, ok] = [own(value, 'type'), own(value, 'ok')];
  const op = typeof type === 'string' ? OPERATIONS.find(one => one === type.replace(/^edit\./, '')) : undefined;
  if (!op || typeof ok !== 'boolean') return null;
  const seq = ackSeq(own(value, 'seq'));
  return { op, seq, selector: editSelector(own(value, 'selector')) ?? '', ok, reason: ackReason(own(value, 'reason')) };
}
export type LiveSurfaceEditAck = NonNullable<ReturnType<typeof parseLiveSurfaceEditAck>>;

export const isLiveSurfacePageSource = (source: unknown): boolean =>
  source === PROTOCOL.pageSource || source === PROTOCOL.legacyPageSource;

export function liveSurfaceReadyProtocol(value: unknown, source: unknown): LiveSurfaceProtocol {
  const edits = isRecord(value) && own(value, 'edit') === true;
  const isSecond = edits && own(value, 'protocolVersion') === PROTOCOL.readyProtocolVersion;
  return isSecond && source === PROTOCOL.pageSource ? 2 : 1;
}

export const createLiveSurfaceEditId = (): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), byte => byte.toString(16).padStart(2, '0')).join('');
