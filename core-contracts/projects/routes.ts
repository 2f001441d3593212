import { wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

const project = '/v1/project-workspaces/:projectId';
const runtime = `${project}/runtime-bindings/:runtimeBindingId` as const;

/**
 * What the window's pages may ask of projects. They write Core's own paths.
 * `promote`, `events` and `previewSession` are assumed.
 */
export const projectRoutes = routes('gateway', {
  list: { methods: ['GET'], path: '/v1/project-workspaces', query: { limit: wholeNumber } },
  /** Of a conversation. */
  promote: { methods: ['POST'], path: '/v1/project-workspaces/conversation-promotions' },
  hydrate: { methods: ['GET'], path: `${project}/hydrate` },
  events: { methods: ['GET'], path: `${project}/events`, needs: { afterSeq: wholeNumber } },
  adoptArtifact: { methods: ['POST'], path: `${project}/adopt-artifact` },
  addFile: { methods: ['POST'], path: `${project}/files` },
  fileContent: {
    methods: ['GET'],
    path: `${project}/files/:workspaceFileId/content`,
    query: { fileVersionId: /^workspace_file_version_[a-f0-9]{32}$/ },
  },
  stageChange: { methods: ['POST'], path: `${project}/changesets/:changesetId/changes` },
  review: { methods: ['POST'], path: `${project}/changesets/:changesetId/review` },
  commit: { methods: ['POST'], path: `${project}/changesets/:changesetId/commit` },
  previewSession: { methods: ['POST'], path: `${project}/preview-sessions` },
  bindRuntime: { methods: ['POST'], path: `${project}/preview-sessions/:previewSessionId/runtime-bindings` },
  runtimeLogs: { methods: ['GET'], path: `${runtime}/logs`, needs: { cursor: wholeNumber, limit: wholeNumber } },
  restartRuntime: { methods: ['POST'], path: `${runtime}/restart` },
  stopRuntime: { methods: ['POST'], path: `${runtime}/stop` },
  proxyGrant: { methods: ['POST'], path: `${runtime}/proxy-grants` },
  requestPackage: { methods: ['POST'], path: `${runtime}/package-downloads` },
});

/** Core writes the query itself, and only Core reads it. */
export const projectPackageRoute = routes('gateway', {
  packageDownload: { methods: ['GET'], path: `${runtime}/package-download` },
}).packageDownload;

/**
 * The rules of a project: files in several layers, and what was remembered one by one.
 * `claudeAgentsImport` is assumed.
 */
export const projectRuleRoutes = routes('gateway', {
  rules: { methods: ['GET'], path: `${project}/rules` },
  preview: { methods: ['GET'], path: `${project}/rules/preview` },
  memory: { methods: ['GET', 'POST'], path: `${project}/rules/memory` },
  entry: { methods: ['PATCH', 'DELETE'], path: `${project}/rules/memory/:ruleEntry` },
  claudeAgentsImport: { methods: ['POST'], path: `${project}/rules/claude/agents-import` },
});

/** What became of an artifact version at Core. */
const version = '/v1/artifacts/:artifactId/versions/:artifactVersionId';
export const artifactFactRoutes = routes('gateway', {
  projectPlacement: { methods: ['GET'], path: `${version}/project-placement` },
  conversion: { methods: ['GET'], path: `${version}/preview/conversion` },
  conversionOf: { methods: ['GET'], path: `${version}/preview/conversions/:conversionId` },
});
