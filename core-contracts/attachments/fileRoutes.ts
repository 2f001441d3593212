/** Files that Core itself keeps: of artifacts, and pictures and texts of what was done for the person. */
import { routes } from '../routes.ts';

const needs = { filePath: /^(?!\/)[^\\:\u0000-\u001f\u007f]{1,4096}$/ };

export const coreFileRoutes = routes('gateway', {
  artifactFile: { methods: ['GET'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/file', needs },
  /** Sound and films alone, piece by piece, once their preview was delivered. */
  artifactPlay: { methods: ['GET'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/play', needs },
  browserTaskAttachment: { methods: ['GET'], path: '/v1/browser-tasks/:taskId/attachments/:attachmentId' },
  deviceAttachment: { methods: ['GET'], path: '/v1/commands/device-attachments/:attachmentId' },
});
