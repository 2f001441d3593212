/** Reads what a previewed page, or the window about it, sends. All of it may be anybody's: what does not fit is dropped. */
import {
  LIVE_SURFACE_EDIT_HTML_LIMIT,
  type LiveSurfaceSelection,
  liveSurfaceSelector,
  parseLiveSurfaceEditAck,
  parseLiveSurfaceRect,
  parseLiveSurfaceScroll,
  parseLiveSurfaceSelection,
} from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX } from '../../core-contracts/previews/routes.ts';
import { either, isRecord, own, record } from '../../shared/reading/read.ts';
import { count, is, oneOf, text } from '../../shared/reading/values.ts';
import type {
  PreviewOwner,
  PreviewReport,
  SurfaceEditCommand,
} from '../../window-contract/requests/views/desktopPreviews.ts';
import { previewDraftId, previewGrantSegment, previewId } from './previewLaunches.ts';

export const DESKTOP_SURFACE_EDIT_HTML_LIMIT = LIVE_SURFACE_EDIT_HTML_LIMIT;

/** Only whole elements can be pointed at here. */
export function parseDesktopPreviewSelection(value: unknown): LiveSurfaceSelection | null {
  const read = parseLiveSurfaceSelection(value);
  return read?.kind === 'element' && liveSurfaceSelector(read.selector) !== undefined ? read : null;
}

const edited = { selector: liveSurfaceSelector, seq: count };
const editCommand = either(
  record({ type: oneOf(['edit.begin', 'edit.rollback']), ...edited }),
  record({ type: is('edit.preview'), html: text(DESKTOP_SURFACE_EDIT_HTML_LIMIT, 0), ...edited }),
  record({ type: is('edit.end'), status: oneOf(['success', 'failed']), ...edited }),
);
export const parseDesktopSurfaceEditCommand = (value: unknown): SurfaceEditCommand | null => editCommand(value) ?? null;
export {
  /** @public */
  parseLiveSurfaceEditAck as parseDesktopSurfaceEditAck,
  /** @public */
  parseLiveSurfaceRect as parseDesktopSurfaceRect,
  parseLiveSurfaceScroll as parseDesktopSurfaceScroll,
} from '../../core-adapter/live-surface/liveSurfaceBridge.ts';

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
export function readPreviewReport(sent: unknown): PreviewReport | null {
  if (!isRecord(sent)) return null;
  const type = own(sent, 'type');
  const value = own(sent, 'value') ?? null;
  switch (type) {
    case 'exit':
      return { type };
    case 'selection': {
      const selection = parseDesktopPreviewSelection(value);
      return selection || value === null ? { type, selection } : null;
    }
    case 'selection.rect': {
      const rect = parseLiveSurfaceRect(value);
      return rect || value === null ? { type, rect } : null;
    }
    case 'scroll': {
      const scroll = parseLiveSurfaceScroll(value);
      return scroll && { type, scroll };
    }
    case 'edit.ack': {
      const ack = parseLiveSurfaceEditAck(value);
      return ack && { type, ack };
    }
    default:
      return null;
  }
}
