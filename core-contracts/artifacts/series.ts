/**
 * What a newer Core tells of how the versions of an artifact belong together across runs.
 * `ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS` and `ASSISTANT_ARTIFACT_SERIES_LIMITS` are assumed.
 */

/** The pinned version record knows only these two; every other lineage is one of a series. */
export const ASSISTANT_ARTIFACT_LINEAGES = ['create', 'repair'] as const;
/** The lineage of a version that is known only from the table of its series. */
export const ASSISTANT_ARTIFACT_SERIES_DEFAULT_LINEAGE = 'project';

/** The facts of a series that may stand on the version itself, where the pinned record does not know them. */
export const ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS = [
  'seriesId',
  'seriesTitle',
  'seriesLineage',
  'versionLabel',
  'checkpointId',
  'checkpointOrdinal',
  'changedPaths',
  'projectId',
  'adoptedPath',
  'supersededByArtifactId',
  'supersededByArtifactVersionId',
  'versions',
  'status',
] as const;

export const ASSISTANT_ARTIFACT_SERIES_LIMITS = {
  title: 512,
  versionLabel: 120,
  path: 1_024,
  changedPaths: 500,
  versions: 500,
} as const;
