/** The BFF serves under paths of its own what Core names by its paths. */
const ROOTS = { core: '/v1', browser: '/api' } as const;
export type ArtifactPathForm = keyof typeof ROOTS;

// A half character has no encoding; what stands in for it equals no path of Core's.
const encode = (id: string) => encodeURIComponent(id.toWellFormed());

/** Where a version of an artifact is served, or what belongs to it: `rest` begins with a slash. */
const artifactVersionPath = (
  form: ArtifactPathForm,
  { artifactId, artifactVersionId }: { artifactId: string; artifactVersionId: string },
  rest = '',
): string => `${ROOTS[form]}/artifacts/${encode(artifactId)}/versions/${encode(artifactVersionId)}${rest}`;

export const artifactPreviewPath = (
  form: ArtifactPathForm,
  version: { artifactId: string; artifactVersionId: string },
): string => artifactVersionPath(form, version, '/preview');
