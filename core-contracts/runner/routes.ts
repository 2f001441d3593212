import { freeText, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

/**
 * Core's relay to the Local Runner of a device, this one or another.
 * `projectUpdateUndo`, `previewConsents`, `revert`, `controlGrant` and the path of `previewConsent` are assumed.
 */
export const localRunnerRoutes = routes('bff', {
  files: {
    methods: ['GET'],
    path: '/api/local-runner/bindings/:bindingId/files',
    needs: { path: freeText },
    query: { cursor: freeText, limit: wholeNumber },
  },
  fileContent: {
    methods: ['GET'],
    path: '/api/local-runner/bindings/:bindingId/files/content',
    needs: { path: freeText },
    query: { offset: wholeNumber, limit: wholeNumber },
  },
  fileSearch: {
    methods: ['GET'],
    path: '/api/local-runner/bindings/:bindingId/files/search',
    needs: { q: freeText },
    query: { path: freeText, limit: wholeNumber },
  },
  fileWrite: { methods: ['POST'], path: '/api/local-runner/bindings/:bindingId/files/write' },
  projectUpdate: { methods: ['POST'], path: '/api/local-runner/bindings/:bindingId/project-updates' },
  projectUpdatePoll: {
    methods: ['GET'],
    path: '/api/local-runner/bindings/:bindingId/project-updates/:projectUpdateCommandId',
    query: { waitMs: wholeNumber },
  },
  projectUpdateUndo: {
    methods: ['POST'],
    path: '/api/local-runner/bindings/:bindingId/project-updates/:projectUpdateCommandId/undo',
  },
  previewConsents: { methods: ['GET'], path: '/api/local-runner/bindings/:bindingId/preview-consents' },
  previewConsent: {
    methods: ['DELETE'],
    path: '/api/local-runner/bindings/:bindingId/preview-consents/:consentId',
  },
  run: { methods: ['GET'], path: '/api/local-runner/runs/:localRunId' },
  clarification: { methods: ['POST'], path: '/api/local-runner/runs/:localRunId/clarification' },
  decision: { methods: ['POST'], path: '/api/local-runner/runs/:localRunId/decision' },
  revert: { methods: ['POST'], path: '/api/local-runner/runs/:localRunId/revert' },
  observe: { methods: ['POST'], path: '/api/local-runner/nodes/:nodeId/observe/:tool' },
  control: { methods: ['POST'], path: '/api/local-runner/nodes/:nodeId/control/:tool' },
  controlCall: {
    methods: ['GET'],
    path: '/api/local-runner/nodes/:nodeId/control/calls/:callId',
    query: { waitMs: wholeNumber },
  },
  nodeStatus: { methods: ['GET'], path: '/api/local-runner/nodes/:nodeId/status' },
  /** Read and switched off from elsewhere; only the computer itself switches it on. */
  controlGrant: { methods: ['GET', 'DELETE'], path: '/api/local-runner/nodes/:nodeId/control-grant' },
  appAccess: { methods: ['GET'], path: '/api/local-runner/app-access', query: { limit: wholeNumber } },
});
