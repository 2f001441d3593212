/** `ARTIFACT_LIBRARY_CATEGORY_DIRS`, `REVEAL_EVIDENCE_LABEL` and `NATIVE_EVIDENCE_LABEL` are assumed. */

/** The folder on a device into which Core lands what it delivers: one folder for each kind. */
export const ARTIFACT_LIBRARY_CATEGORY_DIRS = {
  web_page: 'Web pages',
  slides: 'Slides',
  poster: 'Posters',
  document: 'Documents',
  other: 'Other',
} as const;
export type ArtifactLibraryCategory = keyof typeof ARTIFACT_LIBRARY_CATEGORY_DIRS;
/** Nothing is ever written into a folder of another name. */
export const LIBRARY_CATEGORY_DIR_SET: ReadonlySet<unknown> = new Set(Object.values(ARTIFACT_LIBRARY_CATEGORY_DIRS));
export const LIBRARY_FILE_NAME_MAX = 160;

/** They turn the order of what follows: a page could pass for a text by its ending. */
const TURNING = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
export const withoutTurning = (name: string): string => name.replace(TURNING, '');

/** One plain name that is no path, not hidden and fit for every system; null for anything else. */
export function libraryFileName(value: unknown): string | null {
  const name = typeof value === 'string' ? withoutTurning(value) : '';
  const isFit =
    name.length <= LIBRARY_FILE_NAME_MAX &&
    name === name.trim() &&
    /^[^.\u0000-\u001f\u007f/\\:*?"<>|][^\u0000-\u001f\u007f/\\:*?"<>|]*$/.test(name);
  return isFit ? name : null;
}

/** Opens the text whose digest proves what was shown to the person in its folder. */
export const REVEAL_EVIDENCE_LABEL = 'vesk-artifact-native-reveal-v1';
/** The same for a file that was saved. */
export const NATIVE_EVIDENCE_LABEL = 'vesk-artifact-native-saved-v1';
