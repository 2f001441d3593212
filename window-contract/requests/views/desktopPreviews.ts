/** The secure preview and the preview of a draft: untrusted pages over a place of the window. */
import type {
  LiveSurfaceEditAck,
  LiveSurfaceRect,
  LiveSurfaceScroll,
  LiveSurfaceSelection,
} from '../../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { boundsOrNull, flag, recordOrNull } from '../arguments.ts';
import { event } from '../group.ts';
import { request } from '../request.ts';
import type { ViewBounds } from './views.ts';

export interface DesktopPreviewState {
  status: 'idle' | 'launching' | 'open' | 'closed' | 'error';
  /** Of an error, or why it was closed. */
  code: string | null;
  message: string | null;
  /** Why Core has nothing to show yet. */
  reason: string | null;
  mode: 'artifact' | 'workspace' | 'draft' | null;
  artifactId: string | null;
  artifactVersionId: string | null;
  /** The version that one sees instead, as long as Core can't show the one that was asked for. */
  deliveredArtifactVersionId?: string;
  projectId: string | null;
  runtimeBindingId: string | null;
  workspaceGrantId: string | null;
  runId: string | null;
  draftId: string | null;
  rendererOrigin: string | null;
  /** Served from this computer. */
  source: 'local' | null;
}

export type SurfaceEditCommand =
  | { type: 'edit.begin' | 'edit.rollback'; selector: string; seq: number }
  | { type: 'edit.preview'; selector: string; html: string; seq: number }
  | { type: 'edit.end'; selector: string; status: 'success' | 'failed'; seq: number };
/** What the page in the preview reports, read again by the main process. */
export type PreviewReport =
  | { type: 'selection'; selection: LiveSurfaceSelection | null; documentPath?: string }
  | { type: 'exit' }
  | { type: 'edit.ack'; ack: LiveSurfaceEditAck }
  | { type: 'scroll'; scroll: LiveSurfaceScroll }
  | { type: 'selection.rect'; rect: LiveSurfaceRect | null };

interface LaunchOptions {
  bounds?: ViewBounds;
  /** The shown version stays until this one is there. */
  seamless?: boolean;
  restoreScroll?: LiveSurfaceScroll;
}
export interface ArtifactPreviewInput extends LaunchOptions {
  artifactId: string;
  artifactVersionId: string;
}
export interface WorkspacePreviewInput extends LaunchOptions {
  projectId: string;
  runtimeBindingId?: string | null;
  embedUrl: string;
  rendererOrigin: string;
}
export interface DraftPreviewInput extends LaunchOptions {
  runId: string;
  conversationId: string;
  reference: Record<string, unknown>;
  motion?: string;
}
export type PreviewOwner =
  | { mode: 'draft'; runId: string; draftId: string }
  | { mode: 'workspace'; projectId: string; workspaceGrantId?: string | null }
  | { mode: 'artifact'; artifactId: string; artifactVersionId?: string | null };

export type PreviewLaunchAnswer =
  { success: true; state: DesktopPreviewState } | { success: false; code: string; error: string };
type StateAnswer = { success: true; state: DesktopPreviewState };
type Done = { success: boolean };

export const desktopPreviewRequests = {
  'preview:desktopLaunch': request<[input: ArtifactPreviewInput], PreviewLaunchAnswer>()(recordOrNull),
  'preview:desktopWorkspaceLaunch': request<[input: WorkspacePreviewInput], PreviewLaunchAnswer>()(recordOrNull),
  'preview:desktopSetBounds': request<[bounds: ViewBounds], Done>()(boundsOrNull),
  /** Only while it still shows what that owner opened. */
  'preview:desktopClose': request<[owner?: PreviewOwner], StateAnswer>()(recordOrNull),
  'preview:desktopGetState': request<[], StateAnswer>()(),
  'preview:desktopSelect': request<[mode: { enabled: boolean; zh: boolean }], Done>()(recordOrNull),
  'preview:desktopClearSelection': request<[], Done>()(),
  'preview:desktopSelectionEditing': request<[isActive: boolean], Done>()(flag),
  'preview:desktopSurfaceEdit': request<[command: SurfaceEditCommand], Done>()(recordOrNull),
  'preview:desktopRestoreScroll': request<[scroll: LiveSurfaceScroll], Done>()(recordOrNull),
  'preview:desktopDraftLaunch': request<[input: DraftPreviewInput], PreviewLaunchAnswer>()(recordOrNull),
  'preview:desktopDraftSetBounds': request<[bounds: ViewBounds], Done>()(boundsOrNull),
  'preview:desktopDraftClose': request<[owner?: PreviewOwner], StateAnswer>()(recordOrNull),
  'preview:desktopDraftGetState': request<[], StateAnswer>()(),
};

export const desktopPreviewEvents = {
  'preview:desktopState': event<DesktopPreviewState>(),
  'preview:desktopDraftState': event<DesktopPreviewState>(),
  'preview:desktopSelection': event<PreviewReport>(),
};
