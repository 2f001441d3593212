import { routes } from '../routes.ts';

/**
 * Device-signed: how this computer gets a page from Core's renderer, and the parts of one that is still being written.
 * All but `canvasRuntime` are assumed.
 */
export const previewRoutes = routes('gateway', {
  artifactLaunch: { methods: ['POST'], path: '/v2/device-nodes/desktop/artifact-preview/launch' },
  artifactRevoke: { methods: ['POST'], path: '/v2/device-nodes/desktop/artifact-preview/revoke' },
  draftLaunch: { methods: ['POST'], path: '/v2/device-nodes/desktop/webpage-draft/launch' },
  draftFrame: { methods: ['POST'], path: '/v2/device-nodes/desktop/webpage-draft/frame' },
  canvasRuntime: { methods: ['POST'], path: '/v2/device-nodes/desktop/webpage-draft/canvas-runtime' },
});
export const DESKTOP_PREVIEW_LAUNCH_PATH = previewRoutes.artifactLaunch.path();
export const DESKTOP_PREVIEW_REVOKE_PATH = previewRoutes.artifactRevoke.path();
export const DESKTOP_DRAFT_PREVIEW_LAUNCH_PATH = previewRoutes.draftLaunch.path();
export const DESKTOP_DRAFT_FRAME_PATH = previewRoutes.draftFrame.path();
export const DESKTOP_DRAFT_CANVAS_RUNTIME_PATH = previewRoutes.canvasRuntime.path();

// On the renderer's own origin. Both bootstraps are assumed.
export const DESKTOP_PREVIEW_BOOTSTRAP_PATH = '/renderer/v1/device/bootstrap';
export const DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH = '/renderer/v1/device-draft/bootstrap';
export const DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX = '/v1/project-workspace-preview/';
