/** Reads what a previewed page, or the window about it, sends. All of it may be anybody's: what does not fit is dropped. */
import { DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX } from '../../core-contracts/previews/routes.ts';
import { either, ifReads, isRecord, own, record, where } from '../../shared/reading/read.ts';
import { bool, count, int, is, like, number, oneOf, text } from '../../shared/reading/values.ts';
import type {
  PreviewOwner,
  PreviewReport,
  PreviewSelection,
  SurfaceEditAck,
  SurfaceEditCommand,
  SurfaceRect,
  SurfaceScroll,
} from '../../window-contract/requests/desktopPreviews.ts';
import { previewDraftId, previewGrantSegment, previewId } from './previewLaunches.ts';

export const DESKTOP_SURFACE_EDIT_HTML_LIMIT = 262_144;
export const DESKTOP_SURFACE_EDIT_ACK_REASONS = [
  'ok',
  'busy',
  'selector_unresolved',
  'not_editing',
  'invalid',
  'too_large',
] as const;

const surfaceSelector = like(/^[^\u0000-\u0008\u000b\u000c\u000e-\u001f]+$/, 512);
const ratio = number(0, 1);
const rect = where(
  record({ x: ratio, y: ratio, width: ratio, height: ratio }),
  ({ x, y, width, height }) => width > 0 && height > 0 && x + width <= 1.001 && y + height <= 1.001,
);
const size = int(1, 32_768);
const scrolled = number(-10_000_000, 10_000_000);

const selection = record({
  kind: is('element'),
  selector: surfaceSelector,
  text: text(1200, 0),
  rect,
  viewport: record({ width: size, height: size, scrollX: scrolled, scrollY: scrolled }),
});
const tag = like(/^(?:[a-z][a-z0-9-]{0,63})?$/);
const role = like(/^[a-z]{0,32}$/);

export function parseDesktopPreviewSelection(value: unknown): PreviewSelection | null {
  const read = selection(value);
  if (!read || !isRecord(value)) return null;
  const [tagName, roleName] = [own(value, 'tagName'), own(value, 'role')];
  const isKnown =
    (tagName === undefined || tag(tagName) !== undefined) && (roleName === undefined || role(roleName) !== undefined);
  if (!isKnown) return null;
  return { ...read, ...(tagName ? { tagName: String(tagName) } : {}), ...(roleName ? { role: String(roleName) } : {}) };
}

const edited = { selector: surfaceSelector, seq: count };
const editCommand = either(
  record({ type: oneOf(['edit.begin', 'edit.rollback']), ...edited }),
  record({ type: is('edit.preview'), html: text(DESKTOP_SURFACE_EDIT_HTML_LIMIT, 0), ...edited }),
  record({ type: is('edit.end'), status: oneOf(['success', 'failed']), ...edited }),
);
export const parseDesktopSurfaceEditCommand = (value: unknown): SurfaceEditCommand | null => editCommand(value) ?? null;

export const parseDesktopSurfaceRect = (value: unknown): SurfaceRect | null => rect(value) ?? null;

const scroll = record({ x: ratio, y: ratio });
export const parseDesktopSurfaceScroll = (value: unknown): SurfaceScroll | null => scroll(value) ?? null;

const ack = record({
  type: text(),
  ok: bool,
  seq: ifReads(count),
  selector: ifReads(surfaceSelector),
  reason: ifReads(oneOf(DESKTOP_SURFACE_EDIT_ACK_REASONS)),
});
const OPERATIONS = ['begin', 'preview', 'rollback', 'end'] as const;

export function parseDesktopSurfaceEditAck(value: unknown): SurfaceEditAck | null {
  const read = ack(value);
  const op = OPERATIONS.find(one => one === read?.type.replace(/^edit\./, ''));
  if (!read || !op) return null;
  return { op, ok: read.ok, seq: read.seq ?? null, selector: read.selector ?? '', reason: read.reason ?? null };
}

export function parseDesktopPreviewCloseExpectation(value: unknown): PreviewOwner | null {
  if (!isRecord(value)) return null;
  const of = (key: string) => own(value, key);
  const mode = of('mode');
  if (mode === 'draft') {
    const [runId, draftId] = [previewId('run', of('runId')), previewDraftId(of('draftId'))];
    return runId && draftId ? { mode, runId, draftId } : null;
  }
  if (mode === 'workspace') {
    const projectId = previewId('project', of('projectId'));
    return projectId ? { mode, projectId, workspaceGrantId: previewGrantSegment(of('workspaceGrantId')) } : null;
  }
  if (mode !== 'artifact') return null;
  const artifactId = previewId('artifact', of('artifactId'));
  return artifactId ? { mode, artifactId, artifactVersionId: previewId('artifact', of('artifactVersionId')) } : null;
}

/** Which file of a project a page shows; empty when that cannot be told. */
export function workspacePreviewDocumentPath(address: string, grantSegment: string | null): string {
  const prefix = `${DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX}${grantSegment}/proxy/`;
  const path = grantSegment ? URL.parse(address)?.pathname : null;
  if (!path?.startsWith(prefix)) return '';
  try {
    const decoded = decodeURIComponent(path.slice(prefix.length));
    const isPlain = decoded.length <= 512 && !/[\u0000-\u001f\u007f\\]/.test(decoded);
    return isPlain && !decoded.split('/').includes('..') ? decoded : '';
  } catch {
    return '';
  }
}

/** One report of the page; null when it says nothing that can be passed on. */
export function readPreviewReport(value: unknown): PreviewReport | null {
  if (!isRecord(value)) return null;
  const kind = own(value, 'type');
  const part = (key: string) => own(value, key) ?? null;
  switch (kind) {
    case 'exit':
      return { type: kind };
    case 'selection': {
      const read = parseDesktopPreviewSelection(part('selection'));
      return read || part('selection') === null ? { type: kind, selection: read } : null;
    }
    case 'selection.rect': {
      const read = parseDesktopSurfaceRect(part('rect'));
      return read || part('rect') === null ? { type: kind, rect: read } : null;
    }
    case 'scroll': {
      const read = parseDesktopSurfaceScroll(part('scroll'));
      return read && { type: kind, scroll: read };
    }
    case 'edit.ack': {
      const read = parseDesktopSurfaceEditAck(part('ack'));
      return read && { type: kind, ack: read };
    }
    default:
      return null;
  }
}
