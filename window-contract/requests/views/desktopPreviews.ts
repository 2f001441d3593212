/** The secure preview and the preview of a draft: untrusted pages over a place of the window. */
import {
  LIVE_SURFACE_EDIT_HTML_LIMIT,
  type LiveSurfaceEditAck,
  type LiveSurfaceRect,
  type LiveSurfaceScroll,
  type LiveSurfaceSelection,
  liveSurfaceScroll,
  liveSurfaceSelector,
} from '../../../core-adapter/live-surface/liveSurfaceBridge.ts';
import {
  parseDesktopDraftReference,
  previewDraftId,
  previewGrantSegment,
  previewIdentifier,
  previewProjectId,
  previewRuntimeId,
} from '../../../core-contracts/previews/previewIds.ts';
import {
  defaulted,
  either,
  ifReads,
  nullable,
  or,
  orNull,
  type Read,
  record,
  type Shaped,
} from '../../../shared/reading/read.ts';
import { bool, count, is, oneOf, text } from '../../../shared/reading/values.ts';
import { bounds, boundsOrNull, flag, parsed } from '../arguments.ts';
import { event } from '../group.ts';
import { plainRequest, refusal, refusedWith, request } from '../request.ts';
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

export const DESKTOP_SURFACE_EDIT_HTML_LIMIT = LIVE_SURFACE_EDIT_HTML_LIMIT;
const edited = { selector: liveSurfaceSelector, seq: count };
const editCommand = either(
  record({ type: oneOf(['edit.begin', 'edit.rollback']), ...edited }),
  record({ type: is('edit.preview'), html: text(DESKTOP_SURFACE_EDIT_HTML_LIMIT, 0), ...edited }),
  record({ type: is('edit.end'), status: oneOf(['success', 'failed']), ...edited }),
);
export type SurfaceEditCommand = Read<typeof editCommand>;
export const parseDesktopSurfaceEditCommand = orNull(editCommand);
/** What the page in the preview reports, read again by the main process. */
export type PreviewReport =
  | { type: 'selection'; selection: LiveSurfaceSelection | null; documentPath?: string }
  | { type: 'exit' }
  | { type: 'edit.ack'; ack: LiveSurfaceEditAck }
  | { type: 'scroll'; scroll: LiveSurfaceScroll }
  | { type: 'selection.rect'; rect: LiveSurfaceRect | null };

const launchOptions = {
  bounds: ifReads(bounds),
  /** The shown version stays until this one is there. */
  seamless: ifReads(bool),
  restoreScroll: ifReads(liveSurfaceScroll),
};
export type LaunchOptions = Shaped<typeof launchOptions>;
const artifactPreview = record({
  artifactId: previewIdentifier,
  artifactVersionId: previewIdentifier,
  ...launchOptions,
});
export type ArtifactPreviewInput = Read<typeof artifactPreview>;
const workspacePreview = record({
  projectId: previewProjectId,
  runtimeBindingId: defaulted(nullable(previewRuntimeId), () => null),
  // Whether they can be trusted is not to be told from them alone.
  embedUrl: or(text(4_096), ''),
  rendererOrigin: or(text(4_096), ''),
  ...launchOptions,
});
export type WorkspacePreviewInput = Read<typeof workspacePreview>;
const draftPreview = record({
  runId: previewIdentifier,
  conversationId: previewIdentifier,
  reference: parsed(parseDesktopDraftReference),
  motion: or(text(), ''),
  ...launchOptions,
});
export type DraftPreviewInput = Read<typeof draftPreview>;

export type PreviewOwner =
  | { mode: 'draft'; runId: string; draftId: string }
  | { mode: 'workspace'; projectId: string; workspaceGrantId?: string | null }
  | { mode: 'artifact'; artifactId: string; artifactVersionId?: string | null };
const draftOwner = record({ mode: is('draft'), runId: previewIdentifier, draftId: previewDraftId });
/** What does not read counts as nobody: then it closes whoever opened it. */
export const parseDesktopPreviewCloseExpectation = orNull(
  either(
    draftOwner,
    record({ mode: is('workspace'), projectId: previewProjectId, workspaceGrantId: orNull(previewGrantSegment) }),
    record({
      mode: is('artifact'),
      artifactId: previewIdentifier,
      artifactVersionId: orNull(previewIdentifier),
    }),
  ),
);

export type PreviewLaunchAnswer =
  { success: true; state: DesktopPreviewState } | { success: false; code: string; error: string };
type StateAnswer = { success: true; state: DesktopPreviewState };
type Done = { success: boolean };

const invalid = (what: string) => refusal('desktop_preview_request_invalid', `${what} preview reference is invalid.`);
const noSelecting = Object.freeze({ enabled: false, zh: false });

export const desktopPreviewRequests = {
  'preview:desktopLaunch': refusedWith(invalid('Artifact'), plainRequest<PreviewLaunchAnswer>()(artifactPreview)),
  'preview:desktopWorkspaceLaunch': refusedWith(
    invalid('Workspace'),
    plainRequest<PreviewLaunchAnswer>()(workspacePreview),
  ),
  'preview:desktopSetBounds': request<[bounds: ViewBounds], Done>()(boundsOrNull),
  /** Only while it still shows what that owner opened. */
  'preview:desktopClose': request<[owner?: PreviewOwner], StateAnswer>()(parseDesktopPreviewCloseExpectation),
  'preview:desktopGetState': request<[], StateAnswer>()(),
  'preview:desktopSelect': plainRequest<Done>()(or(record({ enabled: flag, zh: flag }), noSelecting)),
  'preview:desktopClearSelection': request<[], Done>()(),
  'preview:desktopSelectionEditing': request<[isActive: boolean], Done>()(flag),
  'preview:desktopSurfaceEdit': request<[command: SurfaceEditCommand], Done>()(parseDesktopSurfaceEditCommand),
  'preview:desktopRestoreScroll': request<[scroll: LiveSurfaceScroll], Done>()(orNull(liveSurfaceScroll)),
  'preview:desktopDraftLaunch': refusedWith(invalid('Draft'), plainRequest<PreviewLaunchAnswer>()(draftPreview)),
  'preview:desktopDraftSetBounds': request<[bounds: ViewBounds], Done>()(boundsOrNull),
  'preview:desktopDraftClose': request<[owner?: PreviewOwner], StateAnswer>()(orNull(draftOwner)),
  'preview:desktopDraftGetState': request<[], StateAnswer>()(),
};

export const desktopPreviewEvents = {
  'preview:desktopState': event<DesktopPreviewState>(),
  'preview:desktopDraftState': event<DesktopPreviewState>(),
  'preview:desktopSelection': event<PreviewReport>(),
};
