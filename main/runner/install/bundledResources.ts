/** What a release carries for the Runner beside the Runner itself. Development builds have none of it. */
import { type Stats, statSync } from 'node:fs';
import { join } from 'node:path';

export interface ReleaseFolder {
  isPackaged: boolean;
  resourcesPath: string;
}

/** In the resources folder. */
export const BUNDLED_FFMPEG_RESOURCE_DIR = 'ffmpeg';
export const BUNDLED_FFMPEG_BINARIES = ['ffmpeg', 'ffprobe'] as const;
export const BUILTIN_SKILLS_RESOURCE_DIR = 'local-runner/skills-builtin';
export const BUNDLED_FILE_CONVERT_RESOURCE_DIR = 'file-convert';

function is(path: string, kind: (stats: Stats) => boolean): boolean {
  try {
    return kind(statSync(path));
  } catch {
    return false;
  }
}
const isFolder = (path: string) => is(path, stats => stats.isDirectory());
const isProgram = (path: string) => is(path, stats => stats.isFile() && (stats.mode & 0o111) !== 0);

const inRelease = ({ isPackaged, resourcesPath }: ReleaseFolder, place: string, has: (folder: string) => boolean) => {
  const folder = join(resourcesPath, place);
  return isPackaged && resourcesPath !== '' && has(folder) ? folder : null;
};

export const bundledFfmpegDir = (release: ReleaseFolder & { platform: NodeJS.Platform }): string | null =>
  release.platform === 'darwin'
    ? inRelease(release, BUNDLED_FFMPEG_RESOURCE_DIR, folder =>
        BUNDLED_FFMPEG_BINARIES.every(name => isProgram(join(folder, name))),
      )
    : null;

export const bundledBuiltinSkillsDir = (release: ReleaseFolder): string | null =>
  inRelease(release, BUILTIN_SKILLS_RESOURCE_DIR, isFolder);

/** Its entry script and the packages that it needs. */
export const bundledFileConvertDir = (release: ReleaseFolder): string | null =>
  inRelease(
    release,
    BUNDLED_FILE_CONVERT_RESOURCE_DIR,
    folder => is(join(folder, 'src', 'cli.mjs'), stats => stats.isFile()) && isFolder(join(folder, 'node_modules')), // assumed
  );
