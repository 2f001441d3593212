/** Where a version goes on the person's computer: into the folder of its project, else into the library. */
import { extname } from 'node:path';
import {
  ARTIFACT_LIBRARY_CATEGORY_DIRS,
  type ArtifactLibraryCategory,
} from '../../../core-contracts/artifacts/library.ts';
import type { Artifacts } from '../chat/artifacts.ts';
import type { Core } from '../core.ts';

type Version = NonNullable<ReturnType<Artifacts['whole']>>;

const categoryOf = (kind: string, mimeType: string): ArtifactLibraryCategory => {
  if (kind === 'presentation') return 'slides';
  if (kind === 'image' || mimeType.startsWith('image/')) return 'poster';
  if (kind === 'web_page') return 'web_page';
  return kind === 'document' ? 'document' : 'other';
};
const plainName = (title: string) =>
  title
    .replace(/[\u0000-\u001f\u007f/\\:*?"<>|]+/g, ' ')
    .replace(/^[.\s]+/, '')
    .trim();

export function landingPlace({ version, files }: Version) {
  const [primary] = files;
  const category = categoryOf(version.artifactKind, primary!.mimeType);
  const fileName = `${plainName(version.title).slice(0, 100)}${extname(primary!.filePath)}`;
  return { category, categoryDir: ARTIFACT_LIBRARY_CATEGORY_DIRS[category], fileName };
}

/** Null for a chat without a project, or whose project has no folder on a computer. */
export function projectFolderOf({ conversations, deviceFolders }: Core, { version }: Version, userId: string) {
  const projectId = conversations.get(version.conversationId, userId)?.projectId;
  const isIts = ({ binding }: { binding: { projectId: string } }) => binding.projectId === projectId;
  return deviceFolders.all().find(one => one.userId === userId && !one.revokedAt && isIts(one)) ?? null;
}
