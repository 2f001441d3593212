/** What the Runner's settings must say of this application before it starts: where its tools are, and which are on. */
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import {
  BUILTIN_SKILLS_RESOURCE_DIR,
  BUNDLED_FFMPEG_RESOURCE_DIR,
  BUNDLED_FILE_CONVERT_RESOURCE_DIR,
} from './bundledResources.ts';

export interface RunnerMediaSettings {
  bundledDir: string | null;
  enableTools: boolean;
  builtinSkillsDir: string | null;
  enableFfmpegSkill: boolean;
  enableAppScript: boolean;
  /** The person has switched scripts off here, and the environment says nothing else. */
  disableAppScript?: boolean;
  /** Left out to leave that section alone. */
  convertEngineDir?: string | null;
}

/** A folder that a release of this application has written: it goes when the release is gone. */
const isOurs = (value: unknown, place: string) =>
  typeof value === 'string' && value.endsWith(`/Contents/Resources/${place}`);

/** Nothing to change gives back the very same record. */
export function withRunnerMediaConfig(
  current: JsonRecord | null,
  settings: RunnerMediaSettings,
): { next: JsonRecord; changed: boolean } {
  const base = current ?? {};
  const next = { ...base };
  let changed = false;
  const edit = (name: string, work: (section: JsonRecord) => boolean) => {
    const held = own(base, name);
    const section = isRecord(held) ? { ...held } : {};
    if (!work(section)) return;
    changed = true;
    if (Object.keys(section).length > 0) next[name] = section;
    else delete next[name];
  };
  const folder = (section: JsonRecord, key: string, found: string | null, place: string) => {
    if (found ? found === section[key] : !isOurs(section[key], place)) return false;
    if (found) section[key] = found;
    else delete section[key];
    return true;
  };
  const turn = (section: JsonRecord, key: string, wanted: boolean, to = true) => {
    if (!wanted || section[key] === to) return false;
    section[key] = to;
    return true;
  };

  const { convertEngineDir } = settings;
  if (convertEngineDir !== undefined) {
    edit('fileTools', tools => folder(tools, 'convertEngineDir', convertEngineDir, BUNDLED_FILE_CONVERT_RESOURCE_DIR));
  }
  edit('skills', skills => {
    const moved = folder(skills, 'builtinDir', settings.builtinSkillsDir, BUILTIN_SKILLS_RESOURCE_DIR);
    return turn(skills, 'ffmpeg', settings.enableFfmpegSkill) || moved;
  });
  edit('media', media => {
    const moved = folder(media, 'bundledDir', settings.bundledDir, BUNDLED_FFMPEG_RESOURCE_DIR);
    return turn(media, 'tools', settings.enableTools) || moved;
  });
  edit('appScript', script => {
    // It is on at first, so what the person switched off has to be written off as well.
    const isOff = settings.disableAppScript === true && script['enabled'] === true;
    return isOff ? turn(script, 'enabled', true, false) : turn(script, 'enabled', settings.enableAppScript);
  });
  return changed ? { next, changed } : { next: base, changed };
}
