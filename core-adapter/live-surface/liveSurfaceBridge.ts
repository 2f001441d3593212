/**
 * A page that the assistant made, where the person points at a part that is to change. The page runs in a frame of its own:
 * everything that it says is read here before anything uses it.
 */
import {
  either,
  isRecord,
  type JsonRecord,
  list,
  optional,
  type Read,
  type Reader,
  record,
  refuse,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, count, int, is, like, number, oneOf, text } from '../../shared/reading/values.ts';

/** In Core's order, so that the two tables can be compared as texts. */
export const VESK_SURFACE_BRIDGE_PROTOCOL_V2 = Object.freeze({
  productSource: 'vesk.brell.live_surface.v2',
  pageSource: 'vesk.core.live_surface.v2',
  legacyProductSource: 'vesk.brell.live_surface.v1',
  legacyPageSource: 'vesk.core.live_surface.v1',
  productMessages: ['connect', 'select', 'clear', 'editing'],
  editMessages: ['edit.begin', 'edit.preview', 'edit.rollback', 'edit.end'],
  geometryProductMessages: ['scroll.restore'],
  geometryPageMessages: ['selection.rect', 'scroll'],
  geometryMessagesPerSecond: 30,
  pageMessages: ['ready', 'selection', 'exit', 'edit.ack'],
  readyProtocolVersion: 2,
  previewHtmlChars: 262_144,
  failedOutlineMs: 2_000,
} as const);

export const VESK_SURFACE_BRIDGE_ACK_REASONS_V2 = [
  'ok',
  'not_connected',
  'unsupported_version',
  'invalid',
  'selector_unresolved',
  'too_large',
  'not_editing',
  'busy',
] as const;
export const LIVE_SURFACE_EDIT_HTML_LIMIT = VESK_SURFACE_BRIDGE_PROTOCOL_V2.previewHtmlChars;
export const LIVE_SURFACE_EDIT_END_STATUSES = ['success', 'failed', 'cancelled'] as const;
export const LIVE_SURFACE_REGION_HITS_MAX = 12;

const SELECTOR_CHARS = 512;
const ratio = number(0, 1);
const rect = record({ x: ratio, y: ratio, width: ratio, height: ratio });
export type LiveSurfaceRect = Read<typeof rect>;
/** Some of it can be seen, and it lies in the window but for what rounding adds. */
const seenRect = where(
  rect,
  ({ x, y, width, height }) => width > 0 && height > 0 && x + width <= 1.001 && y + height <= 1.001,
);
export const parseLiveSurfaceRect = (value: unknown): LiveSurfaceRect | null => seenRect(value) ?? null;

const namedSelector = where(text(SELECTOR_CHARS), selector => !/[\u0000-\u001f\u007f]/.test(selector));
const region = record({ selector: namedSelector, hits: list(namedSelector, LIVE_SURFACE_REGION_HITS_MAX, 1), rect });
export type LiveSurfaceRegion = Read<typeof region>;
export const parseLiveSurfaceRegion = (value: unknown): LiveSurfaceRegion | null => region(value) ?? null;

const offset = number(-10_000_000, 10_000_000);
const side = int(1, 32_768);
const selected = record({
  kind: oneOf(['element', 'region']),
  selector: text(SELECTOR_CHARS, 0),
  text: text(1_200, 0),
  rect: seenRect,
  viewport: record({ width: side, height: side, scrollX: offset, scrollY: offset }),
});
const named = record({
  tagName: optional(either(is(''), like(/^[a-z][a-z0-9-]{0,63}$/))),
  role: optional(either(is(''), like(/^[a-z]{1,32}$/))),
});
export type LiveSurfaceSelection = Read<typeof selected> & {
  tagName?: string;
  role?: string;
  region?: LiveSurfaceRegion;
};

export function parseLiveSurfaceSelection(value: unknown): LiveSurfaceSelection | null {
  const read = selected(value);
  const names = named(value);
  if (!read || !names) return null;
  const { tagName, role } = names;
  if (read.kind === 'region') {
    if (read.selector || read.text || tagName || role) return null;
    const covered = parseLiveSurfaceRegion((value as JsonRecord).region);
    return { ...read, ...(covered && { region: covered }) };
  }
  return read.selector ? { ...read, ...(tagName && { tagName }), ...(role && { role }) } : null;
}

/** The path to an element, as it stands in an edit. */
export const liveSurfaceSelector = where(
  text(SELECTOR_CHARS),
  selector => !/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(selector),
);
const about = { editId: like(/^[A-Za-z0-9_-]{8,64}$/), selector: liveSurfaceSelector };
const command = either(
  record({ type: oneOf(['edit.begin', 'edit.rollback']), ...about }),
  record({ type: is('edit.preview'), ...about, seq: count, html: text(LIVE_SURFACE_EDIT_HTML_LIMIT, 0), final: bool }),
  record({ type: is('edit.end'), ...about, status: oneOf(LIVE_SURFACE_EDIT_END_STATUSES) }),
);
export type LiveSurfaceEditCommand = Read<typeof command>;
export const liveSurfaceEditCommand = (input: unknown): LiveSurfaceEditCommand | null => command(input) ?? null;

/** What goes to the page, under the number that the connection gives it. A cancelled edit has failed to the page. */
export function liveSurfaceEditMessage(input: unknown, seq: number) {
  const read = liveSurfaceEditCommand(input);
  if (!read || count(seq) === undefined) return null;
  const { type, selector } = read;
  if (type === 'edit.preview') return { type, selector, html: read.html, seq };
  if (type !== 'edit.end') return { type, selector, seq };
  return { type, selector, status: read.status === 'success' ? ('success' as const) : ('failed' as const), seq };
}

const OPERATIONS = ['begin', 'preview', 'rollback', 'end'] as const;
const operation: Reader<(typeof OPERATIONS)[number]> = to(text(), type =>
  oneOf(OPERATIONS)(type.replace(/^edit\./, '')),
);
const reason = oneOf(VESK_SURFACE_BRIDGE_ACK_REASONS_V2);

export type LiveSurfaceEditAck = NonNullable<ReturnType<typeof parseLiveSurfaceEditAck>>;
export function parseLiveSurfaceEditAck(value: unknown) {
  if (!isRecord(value)) return null;
  const op = operation(value.type);
  if (!op || typeof value.ok !== 'boolean') return null;
  return {
    op,
    seq: count(value.seq) ?? null,
    selector: liveSurfaceSelector(value.selector) ?? '',
    ok: value.ok,
    reason: reason(value.reason) ?? null,
  };
}

export const liveSurfaceScroll: Reader<LiveSurfaceScroll> = (value, issues) => {
  const sent = isRecord(value) ? { x: 0, ...value } : null;
  return sent ? record({ x: ratio, y: ratio })(sent, issues) : refuse(issues);
};
export interface LiveSurfaceScroll {
  x: number;
  y: number;
}
export const parseLiveSurfaceScroll = (value: unknown): LiveSurfaceScroll | null => liveSurfaceScroll(value) ?? null;

const { pageSource, legacyPageSource, readyProtocolVersion } = VESK_SURFACE_BRIDGE_PROTOCOL_V2;
export const isLiveSurfacePageSource = (source: unknown): boolean =>
  source === pageSource || source === legacyPageSource;

/** The version that a page announces. Who asks without its source trusts the value alone. */
export const liveSurfaceReadyProtocol = (value: unknown, source: unknown = pageSource): 1 | 2 =>
  source === pageSource && isRecord(value) && value.protocolVersion === readyProtocolVersion && value.edit === true
    ? 2
    : 1;

export const createLiveSurfaceEditId = (): string =>
  [...crypto.getRandomValues(new Uint8Array(16))].map(byte => byte.toString(16).padStart(2, '0')).join('');
