import type { DesktopPreviewState, PreviewLaunchAnswer } from '../../window-contract/requests/views/desktopPreviews.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { DesktopPreviewController } from './previewController.ts';

/** Nothing is thrown across the bridge. */
async function launched(fallback: string, work: () => Promise<DesktopPreviewState>): Promise<PreviewLaunchAnswer> {
  try {
    return { success: true, state: await work() };
  } catch (error) {
    const code = error instanceof Error ? (error as { code?: unknown }).code : null;
    const message = error instanceof Error ? error.message : 'The preview could not be opened.';
    return { success: false, code: typeof code === 'string' && code ? code : fallback, error: message };
  }
}
const done = (success: boolean) => ({ success });
const told = (state: DesktopPreviewState) => ({ success: true as const, state });

export const previewHandlers = ({ secure, draft }: Record<'secure' | 'draft', DesktopPreviewController>) =>
  ({
    'preview:desktopLaunch': (_event, input) => launched('desktop_preview_launch_failed', () => secure.launch(input)),
    'preview:desktopWorkspaceLaunch': (_event, input) =>
      launched('desktop_preview_launch_failed', () => secure.launchWorkspace(input)),
    'preview:desktopSetBounds': (_event, bounds) => done(secure.setBounds(bounds)),
    'preview:desktopClose': async (_event, owner) => told(await secure.close('closed', owner)),
    'preview:desktopGetState': () => told(secure.state()),
    'preview:desktopSelect': (_event, mode) => done(secure.setSelecting(mode)),
    'preview:desktopClearSelection': () => done(secure.clearSelection()),
    'preview:desktopSelectionEditing': (_event, isActive) => done(secure.setEditing(isActive)),
    'preview:desktopSurfaceEdit': (_event, command) => done(command !== null && secure.sendSurfaceEdit(command)),
    'preview:desktopRestoreScroll': (_event, scroll) => done(scroll !== null && secure.restoreScroll(scroll)),
    'preview:desktopDraftLaunch': (_event, input) =>
      launched('desktop_draft_launch_failed', () => draft.launchDraft(input)),
    'preview:desktopDraftSetBounds': (_event, bounds) => done(draft.setBounds(bounds)),
    'preview:desktopDraftClose': async (_event, owner) => told(await draft.close('closed', owner)),
    'preview:desktopDraftGetState': () => told(draft.state()),
  }) satisfies RequestHandlers<unknown>;
