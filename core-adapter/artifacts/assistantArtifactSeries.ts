/**
 * How the versions of an artifact belong together across runs. The pinned record of a version does not know these
 * facts: they are taken off before that reading and put back after it. What does not read is dropped alone.
 */

import {
  ASSISTANT_ARTIFACT_LINEAGES,
  ASSISTANT_ARTIFACT_SERIES_DEFAULT_LINEAGE,
  ASSISTANT_ARTIFACT_SERIES_LIMITS,
  ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS,
} from '../../core-contracts/artifacts/series.ts';
import {
  from,
  ifReads,
  isRecord,
  type JsonRecord,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  to,
  where,
} from '../../shared/reading/read.ts';
import { code, like, count as ordinal, relativePath, text } from '../../shared/reading/values.ts';
import {
  type AssistantArtifactCardEditedBy,
  readArtifactCardEditedBy,
} from '../conversation-facts/messages/assistantRunMessageVesk.ts';

const limits = ASSISTANT_ARTIFACT_SERIES_LIMITS;

export type AssistantArtifactEditedBy = AssistantArtifactCardEditedBy;
/** The named agent that edited a version. */
export const readAssistantArtifactEditedBy = readArtifactCardEditedBy;

const identifier = code(512);
const identifierOrNull = orNull(identifier);
const label = orNull(text(limits.versionLabel));
const ordinalOrNull = orNull(ordinal);
const status = like(/^[a-z][a-z0-9_.:-]{0,119}$/);
const path = relativePath(limits.path);

const pinned: ReadonlySet<string> = new Set(ASSISTANT_ARTIFACT_LINEAGES);
const seriesLineage = where(code(120), value => !pinned.has(value));

const entry = record({
  versionNumber: ordinal,
  artifactVersionId: identifierOrNull,
  // A version of another run that Core copied into this artifact.
  sourceArtifactId: orNull(from(['foldedFromArtifactId', 'sourceArtifactId'], identifier)),
  sourceArtifactVersionId: identifierOrNull,
  runId: identifierOrNull,
  versionLabel: label,
  checkpointId: identifierOrNull,
  checkpointOrdinal: ordinalOrNull,
  status: orNull(status),
  editedBy: ifReads((value => readAssistantArtifactEditedBy(value) ?? undefined) as Reader<AssistantArtifactEditedBy>),
});
export type AssistantArtifactSeriesVersion = Read<typeof entry>;

const upTo =
  <T>(max: number, read: Reader<T>): Reader<T> =>
  value =>
    Array.isArray(value) && value.length <= max ? read(value) : undefined;
const versionTable = upTo(
  limits.versions,
  to(readable(entry), entries => entries.toSorted((left, right) => left.versionNumber - right.versionNumber)),
);
const changedPaths = orNull(upTo(limits.changedPaths, readable(path, { by: one => one })));

export interface AssistantArtifactSeriesFacts {
  readonly seriesId: string | null;
  readonly seriesTitle: string | null;
  readonly lineage: string | null;
  readonly versionLabel: string | null;
  readonly checkpointId: string | null;
  readonly checkpointOrdinal: number | null;
  readonly changedPaths: readonly string[] | null;
  readonly projectId: string | null;
  readonly adoptedPath: string | null;
  readonly supersededBy: { readonly artifactId: string; readonly artifactVersionId: string | null } | null;
  readonly versionNumber?: number;
  readonly versions?: readonly AssistantArtifactSeriesVersion[];
  readonly status?: string;
  readonly editedBy?: AssistantArtifactEditedBy;
}

const EMPTY: AssistantArtifactSeriesFacts = {
  seriesId: null,
  seriesTitle: null,
  lineage: null,
  versionLabel: null,
  checkpointId: null,
  checkpointOrdinal: null,
  changedPaths: null,
  projectId: null,
  adoptedPath: null,
  supersededBy: null,
};

/** The facts of a record and of the `series` in it, where a present null counts too and hides what stands outside. */
export function readAssistantArtifactSeriesFacts(source: unknown): AssistantArtifactSeriesFacts | null {
  if (!isRecord(source)) return null;
  const nested = isRecord(source.series) ? source.series : {};
  const sent = (key: string, ...nestedKeys: string[]) => {
    const found = [key, ...nestedKeys].find(name => own(nested, name) !== undefined);
    return found === undefined ? own(source, key) : nested[found];
  };
  const lineage = sent('seriesLineage', 'lineage');
  const supersededBy = identifier(sent('supersededByArtifactId'));
  const versionNumber = ordinal(sent('versionNumber'));
  const versions = versionTable(sent('versions'));
  const readStatus = status(sent('status'));
  const facts: AssistantArtifactSeriesFacts = {
    seriesId: identifierOrNull(sent('seriesId', 'id')),
    seriesTitle: orNull(text(limits.title))(sent('seriesTitle', 'title')),
    lineage: orNull(seriesLineage)(lineage === undefined ? own(source, 'lineage') : lineage),
    versionLabel: label(sent('versionLabel')),
    checkpointId: identifierOrNull(sent('checkpointId')),
    checkpointOrdinal: ordinalOrNull(sent('checkpointOrdinal')),
    changedPaths: changedPaths(sent('changedPaths')),
    projectId: identifierOrNull(sent('projectId')),
    adoptedPath: orNull(path)(sent('adoptedPath')),
    supersededBy:
      supersededBy === undefined
        ? null
        : { artifactId: supersededBy, artifactVersionId: identifierOrNull(sent('supersededByArtifactVersionId')) },
    ...(versionNumber !== undefined && { versionNumber }),
    ...(versions && { versions }),
    ...(readStatus && { status: readStatus }),
  };
  return Object.values(facts).some(value => value !== null) ? facts : null;
}

/** What was on the version itself or around it, and the version as the pinned record knows it. */
function lift(sent: JsonRecord, ofSnapshot: unknown) {
  const { series: ofVersion, ...version } = sent;
  const lifted: JsonRecord = {};
  for (const key of ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS) {
    if (!Object.hasOwn(version, key)) continue;
    lifted[key] = version[key];
    delete version[key];
  }
  if (isRecord(ofVersion) || isRecord(ofSnapshot)) {
    lifted.series = { ...(isRecord(ofVersion) && ofVersion), ...(isRecord(ofSnapshot) && ofSnapshot) };
  }
  const lineage = seriesLineage(version.lineage);
  if (lineage !== undefined) {
    if (!Object.hasOwn(lifted, 'seriesLineage')) lifted.seriesLineage = lineage;
    version.lineage = (version.parentArtifactVersionId ?? null) === null ? 'create' : 'repair';
  }
  return { version, lifted };
}

const hasAny = (record: JsonRecord, keys: readonly string[]) => keys.some(key => Object.hasOwn(record, key));

/** The very same snapshot when there was nothing to take off. */
export function withholdAssistantArtifactSeries<Snapshot>(sent: Snapshot): {
  snapshot: Snapshot;
  series: AssistantArtifactSeriesFacts | null;
} {
  const ofVersion = isRecord(sent) ? sent.version : null;
  if (!isRecord(sent) || !isRecord(ofVersion)) return { snapshot: sent, series: null };
  const isPinned =
    !hasAny(sent, ['series', 'previewBlocker', 'editedBy']) &&
    !hasAny(ofVersion, ['series', ...ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS]) &&
    seriesLineage(ofVersion.lineage) === undefined;
  if (isPinned) return { snapshot: sent, series: null };
  const { series, previewBlocker: _, editedBy: by, ...rest } = sent as JsonRecord;
  const { version, lifted } = lift(ofVersion, series);
  const facts = readAssistantArtifactSeriesFacts(lifted);
  const editedBy = readAssistantArtifactEditedBy(by);
  return {
    snapshot: { ...rest, version } as Snapshot,
    series: editedBy ? { ...(facts ?? EMPTY), editedBy } : facts,
  };
}

type SeriesByVersionId = ReadonlyMap<string, AssistantArtifactSeriesFacts>;

const versionIdOf = (snapshot: unknown): string | undefined =>
  isRecord(snapshot) && isRecord(snapshot.version) ? identifier(snapshot.version.artifactVersionId) : undefined;

export function withholdAssistantArtifactSeriesList<List>(list: List): {
  list: List;
  seriesByVersionId: SeriesByVersionId;
} {
  const seriesByVersionId = new Map<string, AssistantArtifactSeriesFacts>();
  if (!Array.isArray(list)) return { list, seriesByVersionId };
  const withheld = list.map((item: unknown) => {
    const { snapshot, series } = withholdAssistantArtifactSeries(item);
    const versionId = versionIdOf(item);
    if (series && versionId) seriesByVersionId.set(versionId, series);
    return snapshot;
  });
  const isSame = withheld.every((item, at) => item === list[at]);
  return { list: isSame ? list : (withheld as List), seriesByVersionId };
}

export type WithSeries<Snapshot> = Snapshot & { readonly series?: AssistantArtifactSeriesFacts };

export function restoreAssistantArtifactSeries<Snapshot>(
  snapshot: Snapshot,
  seriesByVersionId: SeriesByVersionId,
): WithSeries<Snapshot> {
  const series = seriesByVersionId.get(versionIdOf(snapshot) ?? '');
  return series ? { ...snapshot, series } : (snapshot as WithSeries<Snapshot>);
}

export const assistantArtifactSnapshotSeries = (snapshot: WithSeries<object>): AssistantArtifactSeriesFacts | null =>
  snapshot.series ?? null;

/** For comparisons: these facts may change. */
export function withoutAssistantArtifactSeries<Snapshot extends object>(
  snapshot: WithSeries<Snapshot>,
): Omit<Snapshot, 'series'> {
  if (!Object.hasOwn(snapshot, 'series')) return snapshot;
  const { series: _, ...rest } = snapshot;
  return rest;
}

export interface AssistantArtifactSeriesTable {
  readonly seriesArtifactId: string;
  readonly versions: readonly AssistantArtifactSeriesVersion[];
}

/** The facts that a card shows: its own, with what the table of its series adds about this version. */
export function resolveAssistantArtifactSeriesVersion(
  own: AssistantArtifactSeriesFacts | null,
  card: { artifactId: string; artifactVersionId: string; runId: string | null },
  table: AssistantArtifactSeriesTable | null,
): AssistantArtifactSeriesFacts | null {
  if (!table) return own;
  const { seriesArtifactId, versions } = table;
  const { artifactId, artifactVersionId, runId } = card;
  const found =
    versions.find(one => one.sourceArtifactVersionId === artifactVersionId) ??
    versions.find(one => one.artifactVersionId === artifactVersionId) ??
    (runId !== null && artifactId !== seriesArtifactId
      ? versions.find(one => one.runId === runId && (one.sourceArtifactId ?? artifactId) === artifactId)
      : undefined);
  if (!found) return own;
  const facts = own ?? EMPTY;
  const status = facts.status ?? found.status;
  const editedBy = facts.editedBy ?? found.editedBy;
  return {
    ...facts,
    seriesId: seriesArtifactId,
    lineage: facts.lineage ?? ASSISTANT_ARTIFACT_SERIES_DEFAULT_LINEAGE,
    versionLabel: facts.versionLabel ?? found.versionLabel,
    checkpointId: facts.checkpointId ?? found.checkpointId,
    checkpointOrdinal: facts.checkpointOrdinal ?? found.checkpointOrdinal,
    versionNumber: found.versionNumber,
    ...(status && { status }),
    ...(editedBy && { editedBy }),
  };
}
