import type { ShownArtifact } from '../artifacts/shownArtifact.ts';

const isPicture = ({ mimeType }: { mimeType: string }) => /^image\/(?:png|jpeg|webp|gif)$/i.test(mimeType);

const isMedia = ({ mimeType }: { mimeType: string }) => /^(?:audio|video)\//i.test(mimeType);

/** What a version shows by itself. Pictures and sounds beside a page or a document belong to that, and are shown there. */
const allThatAre =
  (isOne: typeof isPicture) =>
  ({ artifactVersionId, files }: ShownArtifact) =>
    files[0] && isOne(files[0])
      ? files.flatMap((file, at) => (isOne(file) ? [{ file, viewId: `${artifactVersionId}:${at}`.slice(-160) }] : []))
      : [];
export const picturesOf = allThatAre(isPicture);
export const mediaOf = allThatAre(isMedia);
