/** Reads what a previewed page, or the window about it, sends. All of it may be anybody's: what does not fit is dropped. */
import {
  type LiveSurfaceSelection,
  liveSurfaceSelector,
  parseLiveSurfaceEditAck,
  parseLiveSurfaceRect,
  parseLiveSurfaceScroll,
  parseLiveSurfaceSelection,
} from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX } from '../../core-contracts/previews/routes.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { PreviewReport } from '../../window-contract/requests/views/desktopPreviews.ts';

/** Only whole elements can be pointed at here. */
export function parseDesktopPreviewSelection(value: unknown): LiveSurfaceSelection | null {
  const read = parseLiveSurfaceSelection(value);
  return read?.kind === 'element' && liveSurfaceSelector(read.selector) !== undefined ? read : null;
}

export {
  /** @public */
  parseLiveSurfaceEditAck as parseDesktopSurfaceEditAck,
  /** @public */
  parseLiveSurfaceRect as parseDesktopSurfaceRect,
  /** @public */
  parseLiveSurfaceScroll as parseDesktopSurfaceScroll,
} from '../../core-adapter/live-surface/liveSurfaceBridge.ts';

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
