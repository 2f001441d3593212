import { freeText, wholeNumber, word } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** `stream`, `previewService`, `uiComponentState` and the path of `uiComponentData` are assumed. */
export const runRoutes = routes('bff', {
  create: { methods: ['POST'], path: '/api/chat/runs' },
  get: { methods: ['GET'], path: '/api/chat/runs/:runId' },
  cancel: { methods: ['POST'], path: '/api/chat/runs/:runId/cancel' },
  events: { methods: ['GET'], path: '/api/chat/runs/:runId/events', query: { afterSeq: wholeNumber } },
  stream: { methods: ['GET'], path: '/api/chat/runs/:runId/stream', query: { afterSeq: wholeNumber } },
  textSegments: {
    methods: ['GET'],
    path: '/api/chat/runs/:runId/text-segments',
    query: { after: wholeNumber, limit: wholeNumber },
  },
  mediaGeneration: { methods: ['GET'], path: '/api/chat/runs/:runId/media-generation' },
  kernelToolCalls: { methods: ['GET'], path: '/api/chat/runs/:runId/kernel-tool-calls' },
  kernelProvenance: { methods: ['GET'], path: '/api/chat/runs/:runId/kernel-provenance' },
  browserPlane: { methods: ['GET', 'POST'], path: '/api/chat/runs/:runId/browser-plane' },
  statusLine: { methods: ['GET'], path: '/api/chat/runs/:runId/status-line' },
  greeting: {
    methods: ['GET'],
    path: '/api/chat/status-line/greeting',
    query: { area: word, lang: word },
  },
  previewService: { methods: ['GET', 'POST'], path: '/api/chat/runs/:runId/preview-service' },
  evidenceList: { methods: ['GET', 'DELETE'], path: '/api/chat/runs/:runId/evidence' },
  evidence: { methods: ['GET'], path: '/api/chat/runs/:runId/evidence/:evidenceRef', query: { variant: word } },
  uiComponentData: {
    methods: ['GET'],
    path: '/api/chat/runs/:runId/ui-components/:componentId/data',
    query: { kind: word, ref: freeText, cursor: freeText, limit: wholeNumber },
  },
  uiComponentState: { methods: ['GET', 'PUT'], path: '/api/chat/runs/:runId/ui-components/:componentId/state' },
  uiComponentExport: { methods: ['POST'], path: '/api/chat/runs/:runId/ui-components/:componentId/export' },
  uiComponentExports: { methods: ['GET'], path: '/api/chat/runs/:runId/ui-components/:componentId/exports' },
});

export const runGatewayRoutes = routes('gateway', {
  artifacts: { methods: ['GET'], path: '/v1/runtime/runs/:runId/artifacts' },
  toolOutput: { methods: ['GET'], path: '/v1/chat/runs/:runId/tool-output', query: { afterSeq: wholeNumber } },
});
