/**
 * What this device and its Runner ask of Core about bound folders. Signed with the device key, and with the version of
 * the protocol.
 * `LOCAL_RUNNER_CONTROL_PROTOCOL` and the beginnings of the paths are assumed.
 */
import { routes } from '../routes.ts';

export const LOCAL_RUNNER_CONTROL_PROTOCOL = {
  header: 'x-vesk-runner-control-protocol',
  current: 1,
  unsupportedCode: 'runner_control_protocol_unsupported',
} as const;

export const LOCAL_RUNNER_CONTROL_ROUTES = routes('gateway', {
  bindings: { methods: ['GET', 'POST'], path: '/v2/device-nodes/desktop/runner/workspace-bindings' },
  bindingRebind: {
    methods: ['PATCH'],
    path: '/v2/device-nodes/desktop/runner/workspace-bindings/:bindingId/rebind',
  },
  bindingRevoke: {
    methods: ['POST'],
    path: '/v2/device-nodes/desktop/runner/workspace-bindings/:bindingId/revoke',
  },
  /** As the first, with a report of the files that moved along. */
  bindingMigrate: {
    methods: ['POST'],
    path: '/v2/device-nodes/desktop/runner/workspace-bindings/:bindingId/migrate',
  },
  runtimeSpecs: { methods: ['POST'], path: '/v2/device-nodes/desktop/runner/runtime-specs' },
  settings: { methods: ['GET', 'PUT'], path: '/v2/device-nodes/desktop/runner/settings' },
  mcpImportScan: { methods: ['POST'], path: '/v2/device-nodes/desktop/runner/mcp/import-scan' },
  /** Who is signed in to the connectors of this computer, without any token. */
  mcpOAuthState: { methods: ['POST'], path: '/v2/device-nodes/desktop/runner/mcp/oauth-state' },
  folderAutoCreates: { methods: ['GET'], path: '/v2/device-nodes/desktop/runner/folder-auto-creates' },
});
