import { PROJECT_WORKSPACE_LOCAL_IMPORT_V1_ROUTES } from '../projects/pathPolicy.ts';
import { wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** Every path below it is signed with the device key. */
export const DEVICE_ROUTES_BASE = '/v2/device-nodes/desktop/';

export const deviceRoutes = routes('gateway', {
  register: { methods: ['POST'], path: '/api/user/devices/register' },
  heartbeat: { methods: ['POST'], path: '/api/user/devices/:deviceId/heartbeat' },
  rendererOrigin: { methods: ['GET'], path: '/v1/artifact-preview/renderer' },
  workspaceHydrate: { methods: ['GET'], path: '/v1/project-workspaces/:projectId/hydrate' },
  workspaceFile: {
    methods: ['GET'],
    path: '/v1/project-workspaces/:projectId/files/:workspaceFileId/content',
    needs: { fileVersionId: /^workspace_file_version_[a-f0-9]{32}$/ },
  },
});

/** The BFF's own road to the same device. */
export const deviceBffRoutes = routes('bff', {
  heartbeat: { methods: ['POST'], path: '/api/user/devices/:deviceId/heartbeat' },
  unlink: { methods: ['DELETE'], path: '/api/user/devices/:deviceId' },
  remoteApprovalKey: { methods: ['GET'], path: '/api/remote-control/approval-key' },
  queueSummary: {
    methods: ['GET'],
    path: '/api/local-runner/nodes/:nodeId/device-queue/summary',
    query: { waitMs: wholeNumber, generation: /^dq_[a-f0-9]{24}$/ },
  },
});

/** Device-signed. */
export const signedDeviceRoutes = routes('gateway', {
  claim: { methods: ['POST'], path: '/v2/device-nodes/desktop/claim' },
  task: { methods: ['GET'], path: '/v2/device-nodes/desktop/tasks/:taskId' },
  taskHeartbeat: { methods: ['POST'], path: '/v2/device-nodes/desktop/tasks/:taskId/heartbeat' },
  taskComplete: { methods: ['POST'], path: '/v2/device-nodes/desktop/tasks/:taskId/complete' },
  taskFail: { methods: ['POST'], path: '/v2/device-nodes/desktop/tasks/:taskId/fail' },
  controlClaim: { methods: ['POST'], path: '/v2/device-nodes/desktop/control/claim' },
  controlHeartbeat: { methods: ['POST'], path: '/v2/device-nodes/desktop/control/tasks/:taskId/heartbeat' },
  controlComplete: { methods: ['POST'], path: '/v2/device-nodes/desktop/control/tasks/:taskId/complete' },
  controlFail: { methods: ['POST'], path: '/v2/device-nodes/desktop/control/tasks/:taskId/fail' },
  controlAttachments: { methods: ['POST'], path: '/v2/device-nodes/desktop/control/tasks/:taskId/attachments' },
  controlGrant: { methods: ['GET', 'PUT'], path: '/v2/device-nodes/desktop/control-grant' },
  vaultClaim: { methods: ['POST'], path: '/v2/device-nodes/desktop/vault/claim' },
  vaultWriteClaim: { methods: ['POST'], path: '/v2/device-nodes/desktop/vault/writes/claim' },
  importFolder: { methods: ['POST'], path: PROJECT_WORKSPACE_LOCAL_IMPORT_V1_ROUTES.import },
  importFolderAgain: { methods: ['POST'], path: PROJECT_WORKSPACE_LOCAL_IMPORT_V1_ROUTES.resync },
});
