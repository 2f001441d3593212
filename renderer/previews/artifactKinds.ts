import type { ShownArtifact } from '../artifacts/shownArtifact.ts';

const isPicture = ({ mimeType }: { mimeType: string }) => /^image\/(?:png|jpeg|webp|gif)$/i.test(mimeType);

/** What a version shows by itself. Pictures beside a page or a document belong to that, and are shown there. */
export const picturesOf = ({ artifactVersionId, files }: ShownArtifact) =>
  files[0] && isPicture(files[0])
    ? files.flatMap((file, at) => (isPicture(file) ? [{ file, viewId: `${artifactVersionId}:${at}`.slice(-160) }] : []))
    : [];

/** Sound or a film, where the version is one. */
export function mediaOf({ artifactVersionId, files: [file] }: ShownArtifact) {
  return file && /^(?:audio|video)\//i.test(file.mimeType) ? { file, viewId: artifactVersionId.slice(-160) } : null;
}
