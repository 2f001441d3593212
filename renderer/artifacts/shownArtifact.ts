import { list, orNull, type Read, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';

const artifact = record({
  artifactId: text(512),
  artifactVersionId: text(512),
  title: text(undefined, 0),
  files: list(record({ filePath: text(), mimeType: text(undefined, 0), byteLength: count })),
});

/** A version as its card knows it, and as its view keeps it for a restart. */
export type ShownArtifact = Read<typeof artifact>;
export const shownArtifactOf = orNull(artifact);
