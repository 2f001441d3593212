import { withoutTurning } from '../../core-contracts/artifacts/library.ts';
import { list, orNull, type Read, record, to } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';

const artifact = record({
  artifactId: text(512),
  artifactVersionId: text(512),
  // As it will be saved: a program could pass for a document by its ending.
  title: to(text(undefined, 0), withoutTurning),
  files: list(record({ filePath: text(), mimeType: text(undefined, 0), byteLength: count })),
});

/** A version as its card knows it, and as its view keeps it for a restart. */
export type ShownArtifact = Read<typeof artifact>;
export const shownArtifactOf = orNull(artifact);
