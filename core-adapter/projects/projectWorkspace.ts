/**
 * Projects as a newer Core tells them. The pinned records know fewer kinds than Core does by now: what is new is taken off
 * before they are read, and put back after.
 */
import { PRODUCT } from '../../core-contracts/account/values.ts';
import { ProjectWorkspaceProxyGrantV1 } from '../../core-contracts/projects/projectRequests.ts';
import {
  type ProjectWorkspaceFileVersionV1,
  ProjectWorkspacePreviewSessionV1,
  ProjectWorkspaceRuntimeBindingV1,
  ProjectWorkspaceV1,
  ProjectWorkspaceFileVersionV1 as versionShape,
} from '../../core-contracts/projects/projectWorkspace.ts';
import {
  PROJECT_WORKSPACE_PREVIEW_RENDERER_ORIGIN,
  workspaceDeviceNodeId,
  workspaceLocalImportId,
} from '../../core-contracts/projects/values.ts';
import { parse, plus, withhold } from '../../shared/reading/pinned.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  nullable,
  or,
  own,
  type Read,
  type Reader,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, bytes, is, object, oneOf, text } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import { exactEnvelope, must, recordOf } from './strictRecords.ts';

export { isCanonicalProjectPath as isWorkspaceRelativePath } from '../../core-contracts/projects/projectPath.ts';

const LABEL = 'Project Workspace';
const none = is(null);
const conversation = where(bytes(512), value => value === value.trim());

const emptyConversationBinding = exact({
  domain: is('assistant'),
  runId: none,
  conversationId: conversation,
  artifactId: none,
  artifactVersionId: none,
});
const localFolderBinding = exact({
  domain: is('assistant'),
  runId: none,
  conversationId: none,
  artifactId: none,
  artifactVersionId: none,
});
const localImportSource = exact({
  domain: is('local_folder'),
  runId: none,
  conversationId: none,
  artifactId: none,
  artifactVersionId: none,
  localImportId: workspaceLocalImportId,
});
const ruleFileSource = exact({
  domain: is('veskbrell_rules'),
  runId: nullable(where(text(512), value => value === value.trim())),
  conversationId: none,
  artifactId: none,
  artifactVersionId: none,
});

type EmptyConversationBinding = Read<typeof emptyConversationBinding>;
type LocalFolderBinding = Read<typeof localFolderBinding>;
type LocalImportSource = Read<typeof localImportSource>;
type RuleFileSource = Read<typeof ruleFileSource>;

/** Made of a conversation without an artifact. */
export const isEmptyConversationProjectBinding = (binding: unknown): binding is EmptyConversationBinding =>
  emptyConversationBinding(binding) !== undefined;
/** Made of a folder on a computer. */
export const isLocalFolderProjectBinding = (binding: unknown): binding is LocalFolderBinding =>
  localFolderBinding(binding) !== undefined;
export const isLocalImportVersionSource = (source: unknown): source is LocalImportSource =>
  localImportSource(source) !== undefined;
export const isRuleFileVersionSource = (source: unknown): source is RuleFileSource =>
  ruleFileSource(source) !== undefined;
export const isAdditiveVersionSource = (source: unknown): source is LocalImportSource | RuleFileSource =>
  isLocalImportVersionSource(source) || isRuleFileVersionSource(source);

const localFolderBlock = exact({
  storageLocation: oneOf(['device', 'cloud']),
  deviceNodeId: workspaceDeviceNodeId,
});

export type ProjectWorkspace = Omit<ProjectWorkspaceV1, 'binding'> & {
  binding: ProjectWorkspaceV1['binding'] | EmptyConversationBinding | LocalFolderBinding;
  /** Where the files of a local folder are kept. */
  localFolder?: Read<typeof localFolderBlock>;
};
export type ProjectWorkspaceFileVersion = Omit<ProjectWorkspaceFileVersionV1, 'source'> & {
  source: ProjectWorkspaceFileVersionV1['source'] | LocalImportSource | RuleFileSource;
};

export interface ProjectWorkspaceDiagnostic {
  code:
    | 'project_workspace_list_key_ignored'
    | 'project_workspace_list_item_skipped'
    | 'project_workspace_hydrate_runtime_skipped'
    | 'project_workspace_hydrate_event_skipped';
  index: number | null;
  projectId: string | null;
  key: string | null;
}
let sink: (diagnostic: ProjectWorkspaceDiagnostic) => void = () => {};
/** There is one for the whole process. */
export function setProjectWorkspaceListDiagnosticSink(next: typeof sink): void {
  sink = next;
}
export const tellDiagnostic = (
  code: ProjectWorkspaceDiagnostic['code'],
  of: Partial<Omit<ProjectWorkspaceDiagnostic, 'code'>>,
): void => sink({ code, index: null, projectId: null, key: null, ...of });

// They stand only in what the pinned shapes get to see.
const STAND_IN = 'withheld';
const standIn = (conversationId: string) => ({
  domain: 'assistant',
  runId: STAND_IN,
  conversationId,
  artifactId: STAND_IN,
  artifactVersionId: STAND_IN,
});

/** The project as the pinned shape takes it. */
export function withholdCompatBinding(project: unknown): unknown {
  if (!isRecord(project)) return project;
  const binding = own(project, 'binding');
  if (isEmptyConversationProjectBinding(binding)) {
    return { ...project, binding: standIn(binding.conversationId) };
  }
  return isLocalFolderProjectBinding(binding) ? { ...project, binding: standIn(STAND_IN) } : project;
}

const sent = <T>(value: unknown) => Object.freeze({ ...(value as T) });

/** What was read, with the binding that Core sent. */
export const withSentBinding = (read: ProjectWorkspaceV1, project: unknown): ProjectWorkspace => ({
  ...read,
  binding: sent<ProjectWorkspace['binding']>((project as JsonRecord)['binding']),
});

export function parseProjectWorkspaceProjection(value: unknown): ProjectWorkspace {
  const { rest, held } = isRecord(value)
    ? withhold(value, { localFolder: localFolderBlock })
    : { rest: value, held: {} };
  return { ...withSentBinding(parse(ProjectWorkspaceV1, withholdCompatBinding(rest)), rest), ...held };
}

export const projectEnvelope = (value: unknown, ...keys: string[]): JsonRecord =>
  exactEnvelope(recordOf(value, `${LABEL} response`), LABEL, keys);

/** Throws unless it is a project of this product, and of whoever is signed in. */
export function assertContext<P extends ProjectWorkspace>(
  project: P,
  { contextId }: Pick<ProductContext, 'contextId'>,
): P {
  const { binding } = project;
  const isOurs =
    project.contextId === contextId &&
    project.product === PRODUCT &&
    binding.domain === 'assistant' &&
    (Boolean(binding.conversationId) || isLocalFolderProjectBinding(binding));
  must(isOurs, `${LABEL} does not belong to the current VeskBrell Assistant context.`);
  return project;
}

const RAW_ID = /^[A-Za-z0-9_.:-]{1,160}$/;

export function parseProjectWorkspaceListResponse(
  value: unknown,
  context: Pick<ProductContext, 'contextId'>,
): readonly ProjectWorkspace[] {
  const answer = recordOf(value, `${LABEL} response`);
  const listed = answer['projects'];
  must(answer['ok'] === true && Array.isArray(listed), `${LABEL} list is invalid.`);
  for (const key of Object.keys(answer)) {
    if (key !== 'ok' && key !== 'projects') tellDiagnostic('project_workspace_list_key_ignored', { key });
  }
  const read = listed.flatMap((item: unknown, index) => {
    try {
      return [parseProjectWorkspaceProjection(item)];
    } catch {
      const id = isRecord(item) ? own(item, 'projectId') : null;
      const projectId = typeof id === 'string' && RAW_ID.test(id) ? id : null;
      tellDiagnostic('project_workspace_list_item_skipped', { index, projectId });
      return [];
    }
  });
  return Object.freeze(read.map(project => assertContext(project, context)));
}

export function parseProjectWorkspaceCreateResponse(value: unknown, context: Pick<ProductContext, 'contextId'>) {
  const { replayed, project } = projectEnvelope(value, 'replayed', 'project');
  must(typeof replayed === 'boolean', `${LABEL} replay fact is invalid.`);
  return { replayed, project: assertContext(parseProjectWorkspaceProjection(project), context) };
}

const moment: Reader<string> = value =>
  typeof value === 'string' && Number.isFinite(Date.parse(value)) ? value : undefined;
const timings = nullable(
  to(object, given => {
    const at = (name: string) => or(moment, null)(own(given, name));
    return {
      claimedAt: at('claimedAt'),
      packageReadyAt: at('packageReadyAt'),
      sessionReadyAt: at('sessionReadyAt'),
      launchReadyAt: at('launchReadyAt'),
    };
  }),
);
const runtime = plus(ProjectWorkspaceRuntimeBindingV1, { failureDetail: nullable(text(200)), reused: bool, timings });
export type ProjectWorkspaceRuntime = Read<typeof runtime>;
export const parseProjectWorkspaceRuntime = (value: unknown): ProjectWorkspaceRuntime => parse(runtime, value);

const previewSession = plus(ProjectWorkspacePreviewSessionV1, { reused: bool });
export type ProjectWorkspacePreviewSession = Read<typeof previewSession>;
export const parseProjectWorkspacePreviewSession = (value: unknown): ProjectWorkspacePreviewSession =>
  parse(previewSession, value);

/** The version as the pinned shape takes it. */
export const withholdVersionSource = (version: unknown): unknown =>
  isRecord(version) && isAdditiveVersionSource(own(version, 'source'))
    ? { ...version, source: standIn(STAND_IN) }
    : version;

/** What was read, with the source that Core sent. */
export const withSentSource = (read: ProjectWorkspaceFileVersionV1, version: unknown): ProjectWorkspaceFileVersion => ({
  ...read,
  source: sent<ProjectWorkspaceFileVersion['source']>((version as JsonRecord)['source']),
});

export const parseProjectWorkspaceFileVersion = (value: unknown): ProjectWorkspaceFileVersion =>
  withSentSource(parse(versionShape, withholdVersionSource(value)), value);

/** Core's grant leads to another place than its own renderer. */
export class ProjectWorkspacePreviewOriginError extends Error {
  override name = 'ProjectWorkspacePreviewOriginError';
  constructor() {
    super('Project Workspace preview does not lie on its renderer.');
  }
}

export type ProjectWorkspaceProxyGrant = ProjectWorkspaceProxyGrantV1 & { rendererOrigin: string };

export function parseProjectWorkspaceProxyGrant(value: unknown): ProjectWorkspaceProxyGrant {
  const { rendererOrigin, ...rest } = isRecord(value) ? value : { rendererOrigin: null };
  const grant = parse(ProjectWorkspaceProxyGrantV1, isRecord(value) ? rest : value);
  const liesOnIt = (address: string) => {
    if (!URL.canParse(address)) return false;
    const { origin, protocol, username, password } = new URL(address);
    return origin === rendererOrigin && protocol === 'https:' && username === '' && password === '';
  };
  const isOrigin = typeof rendererOrigin === 'string' && PROJECT_WORKSPACE_PREVIEW_RENDERER_ORIGIN.test(rendererOrigin);
  if (!isOrigin || ![grant.openUrl, grant.embedUrl].every(liesOnIt)) throw new ProjectWorkspacePreviewOriginError();
  return { ...grant, rendererOrigin };
}
