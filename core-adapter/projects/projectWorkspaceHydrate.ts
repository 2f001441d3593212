/** One whole project, as Core answers it at once. What one entry has wrong never hides the rest of the project. */
import {
  PROJECT_WORKSPACE_LIMITS,
  ProjectWorkspaceEventPageV1,
  ProjectWorkspaceEventV1,
  ProjectWorkspaceHydrateV1,
} from '../../core-contracts/projects/projectWorkspace.ts';
import { workspaceDeviceNodeId, workspaceLocalImportId } from '../../core-contracts/projects/values.ts';
import { parsedJson } from '../../shared/json.ts';
import { parse } from '../../shared/reading/pinned.ts';
import {
  ifReads,
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  readable,
  record,
  where,
} from '../../shared/reading/read.ts';
import { count, id, int, is, oneOf, text } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  assertContext,
  isAdditiveVersionSource,
  isLocalFolderProjectBinding,
  isLocalImportVersionSource,
  isRuleFileVersionSource,
  type ProjectWorkspace,
  type ProjectWorkspaceFileVersion,
  type ProjectWorkspacePreviewSession,
  type ProjectWorkspaceRuntime,
  parseProjectWorkspacePreviewSession,
  parseProjectWorkspaceRuntime,
  projectEnvelope,
  tellDiagnostic,
  withholdCompatBinding,
  withholdVersionSource,
  withSentBinding,
  withSentSource,
} from './projectWorkspace.ts';
import { isGapFree, must } from './strictRecords.ts';

const COLLECTIONS = [
  ...(['files', 'fileVersions', 'changesets', 'operations', 'reviews', 'checkpoints'] as const),
  ...(['previewSessions', 'runtimeBindings', 'events'] as const),
] as const;
type Collection = (typeof COLLECTIONS)[number];
const HEADER_MAX = 4_096;

/** Of each list that Core has cut, how much is there. */
export interface ProjectWorkspaceHydrateTruncation {
  readonly collections: Readonly<Partial<Record<Collection, { returned: number; total: number }>>>;
}

const window = where(record({ returned: count, total: count }), ({ returned, total }) => returned <= total);

export function parseProjectWorkspaceHydrateTruncation(value: unknown): ProjectWorkspaceHydrateTruncation | null {
  const told = typeof value === 'string' && value.length <= HEADER_MAX ? parsedJson(value) : null;
  if (!isRecord(told)) return null;
  const read = COLLECTIONS.flatMap(name => {
    const cut = window(own(told, name));
    return cut ? [[name, cut] as const] : [];
  });
  return read.length > 0 ? Object.freeze({ collections: Object.freeze(Object.fromEntries(read)) }) : null;
}

// They go by the identity of the decoded answer, so only whoever decoded it can say what came beside it.
const truncations = new WeakMap<object, ProjectWorkspaceHydrateTruncation>();
const skipped = new WeakMap<object, { events: number; runtimes: number }>();

/** Called with the header of an answer, before the answer is read. */
export function attachProjectWorkspaceHydrateTruncation(answer: unknown, header: unknown): void {
  const truncation = parseProjectWorkspaceHydrateTruncation(header);
  if (truncation && isRecord(answer)) truncations.set(answer, truncation);
}

const localFolderOrigin = record({
  kind: is('local_folder'),
  rootLabel: orNull(text(512)),
  deviceNodeId: orNull(workspaceDeviceNodeId),
  storageLocation: ifReads(oneOf(['device', 'cloud'])),
  /** `device`: only the computer of the folder has its files. */
  filesAuthority: ifReads(oneOf(['device', 'core'])),
  bindingId: ifReads(id('workspace_binding')),
  rootId: ifReads(id('local_root')),
  generation: ifReads(int(1)),
  placeholders: or(
    readable(
      record({ relativePath: text(), byteSize: or(count, 0), mediaType: or(text(), 'application/octet-stream') }),
    ),
    Object.freeze([]),
  ),
});
export type ProjectWorkspaceLocalFolderOrigin = Read<typeof localFolderOrigin>;
export const parseProjectWorkspaceLocalFolderOrigin = orNull(localFolderOrigin);
export const isDeviceLocalFolderOrigin = (origin: ProjectWorkspaceLocalFolderOrigin | null | undefined): boolean =>
  origin?.storageLocation === 'device' || origin?.filesAuthority === 'device';

export type ProjectWorkspaceHydrate = Omit<
  ProjectWorkspaceHydrateV1,
  'project' | 'fileVersions' | 'previewSessions' | 'runtimeBindings'
> & {
  project: ProjectWorkspace;
  fileVersions: ProjectWorkspaceFileVersion[];
  previewSessions: ProjectWorkspacePreviewSession[];
  runtimeBindings: ProjectWorkspaceRuntime[];
  origin?: ProjectWorkspaceLocalFolderOrigin;
  truncation?: ProjectWorkspaceHydrateTruncation;
};

/** The lists that are read one by one: too long a one stays, for the pinned shape to refuse. */
function takenApart(hydrate: JsonRecord, name: 'runtimeBindings' | 'events'): unknown[] | null {
  const sent = own(hydrate, name);
  return Array.isArray(sent) && sent.length <= PROJECT_WORKSPACE_LIMITS[name] ? sent : null;
}

const mapped = (value: unknown, change: (one: unknown) => unknown) =>
  Array.isArray(value) ? value.map(change) : value;
const withoutReuse = (session: unknown) => {
  if (!isRecord(session) || !Object.hasOwn(session, 'reused')) return session;
  const { reused: _, ...rest } = session;
  return rest;
};

function parseProjectWorkspaceHydrateProjection(value: unknown): ProjectWorkspaceHydrate {
  if (!isRecord(value)) return parse(ProjectWorkspaceHydrateV1, value) as never;
  const { origin: sentOrigin, ...rest } = value;
  const runtimes = takenApart(rest, 'runtimeBindings');
  const events = takenApart(rest, 'events');
  const pinned = parse(ProjectWorkspaceHydrateV1, {
    ...rest,
    project: withholdCompatBinding(rest['project']),
    fileVersions: mapped(rest['fileVersions'], withholdVersionSource),
    previewSessions: mapped(rest['previewSessions'], withoutReuse),
    ...(runtimes && { runtimeBindings: [] }),
    ...(events && { events: [] }),
  });
  const project = withSentBinding(pinned.project, rest['project']);
  const { projectId } = project;
  const skips = { events: 0, runtimes: 0 };
  const runtimeBindings = (runtimes ?? []).flatMap((one, index) => {
    try {
      return [parseProjectWorkspaceRuntime(one)];
    } catch {
      skips.runtimes++;
      tellDiagnostic('project_workspace_hydrate_runtime_skipped', { index, projectId });
      return [];
    }
  });
  const readEvents = (events ?? []).flatMap((one, index) => {
    const event = ProjectWorkspaceEventV1(one);
    if (event) return [event];
    skips.events++;
    tellDiagnostic('project_workspace_hydrate_event_skipped', { index, projectId });
    return [];
  });
  const origin = parseProjectWorkspaceLocalFolderOrigin(sentOrigin);
  const hydrate: ProjectWorkspaceHydrate = {
    ...pinned,
    project,
    fileVersions: pinned.fileVersions.map((one, at) => withSentSource(one, (rest['fileVersions'] as unknown[])[at])),
    previewSessions: (rest['previewSessions'] as unknown[]).map(parseProjectWorkspacePreviewSession),
    runtimeBindings,
    events: readEvents,
    ...(origin && { origin }),
  };
  if (skips.events + skips.runtimes > 0) skipped.set(hydrate, skips);
  return hydrate;
}

function assertBinding({ source }: ProjectWorkspaceFileVersion, { binding }: ProjectWorkspace) {
  const isFolder = isLocalFolderProjectBinding(binding);
  const isConsistent = isLocalImportVersionSource(source)
    ? isFolder
    : isRuleFileVersionSource(source) ||
      (source.domain === 'assistant' &&
        Boolean(source.conversationId) &&
        (isFolder || source.conversationId === binding.conversationId));
  must(isConsistent, 'Project Workspace source binding is inconsistent.');
}

/** Core decides who may act on a runtime. One that belongs to no known run is only not shown. */
function runtimeRunMatches(runId: string, { project, fileVersions }: ProjectWorkspaceHydrate, areVersionsCut: boolean) {
  const { binding } = project;
  if (isLocalFolderProjectBinding(binding)) return workspaceLocalImportId(runId) !== undefined;
  if (binding.runId === runId) return true;
  if (!binding.conversationId) return false;
  return (
    areVersionsCut ||
    fileVersions.some(
      ({ source }) =>
        !isAdditiveVersionSource(source) && source.runId === runId && source.conversationId === binding.conversationId,
    )
  );
}

function assertEvents(events: readonly ProjectWorkspaceEventV1[], projectId: string, after: number | null = null) {
  const follow = events.every(one => one.projectId === projectId) && isGapFree(events, after);
  must(follow, 'Project Workspace events are not contiguous and ascending.');
}

export function parseProjectWorkspaceHydrateResponse(
  value: unknown,
  context: Pick<ProductContext, 'contextId'>,
): ProjectWorkspaceHydrate {
  const hydrate = parseProjectWorkspaceHydrateProjection(projectEnvelope(value, 'hydrate')['hydrate']);
  const truncation = isRecord(value) ? truncations.get(value) : undefined;
  const isCut = (name: Collection) => Boolean(truncation?.collections[name]);
  const { projectId, binding } = assertContext(hydrate.project, context);
  const { files, fileVersions, changesets, operations, checkpoints, previewSessions, runtimeBindings } = hydrate;
  const changesetIds = new Set(changesets.map(one => one.changesetId));
  const belong = (facts: readonly { projectId: string }[]) =>
    must(
      facts.every(one => one.projectId === projectId),
      'Project Workspace hydrate contains cross-workspace facts.',
    );
  belong(files);
  for (const version of fileVersions) {
    belong([version]);
    assertBinding(version, hydrate.project);
  }
  belong(changesets);
  belong(operations);
  must(
    // An operation may have outlived its change set in what was sent.
    isCut('changesets') || operations.every(one => changesetIds.has(one.changesetId)),
    'Project Workspace hydrate contains cross-workspace facts.',
  );
  for (const facts of [checkpoints, previewSessions, runtimeBindings]) belong(facts);
  const kept = runtimeBindings.filter(({ domain, runId }, index) => {
    const isIts = domain === 'assistant' && runtimeRunMatches(runId, hydrate, isCut('fileVersions'));
    if (!isIts) tellDiagnostic('project_workspace_hydrate_runtime_skipped', { index, projectId });
    return isIts;
  });
  const isFolder = isLocalFolderProjectBinding(binding);
  must((hydrate.origin !== undefined) === isFolder, 'Project Workspace local-folder origin is inconsistent.');
  if (!skipped.get(hydrate)?.events) assertEvents(hydrate.events, projectId);
  return { ...hydrate, runtimeBindings: kept, ...(truncation && { truncation }) };
}

export function parseProjectWorkspaceEventPageResponse(
  value: unknown,
  { projectId }: Pick<ProjectWorkspace, 'projectId'>,
) {
  const page = parse(ProjectWorkspaceEventPageV1, projectEnvelope(value, 'page')['page']);
  const isIts = page.projectId === projectId && page.latestSeq >= page.afterSeq;
  must(isIts, 'Project Workspace event cursor is inconsistent.');
  assertEvents(page.events, projectId, page.afterSeq);
  return page;
}
