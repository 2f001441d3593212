/** What a drop or paste brings. */
export interface GivenFiles {
  files: File[];
  folders: File[];
  /** A text of paths alone, as the file manager and terminals copy it. */
  paths: string | null;
}

const PATH_LINES_MAX = 16;
const PATH_LINE = /^["']?(?:file:\/\/|\/(?!\/)[^\s/])/i;

function pathText(given: Pick<DataTransfer, 'getData'>): string | null {
  const text = given.getData('text/plain');
  const lines = text.split(/[\r\n]+/).filter(line => line.trim() !== '');
  const isPaths =
    lines.length > 0 && lines.length <= PATH_LINES_MAX && lines.every(line => PATH_LINE.test(line.trim()));
  // A single word after a slash is rather a command.
  return isPaths && lines.every(line => /.\/./.test(line.trim())) ? text : null;
}

/** Text from an office program comes with a picture of itself, and stays text; a picture comes with blank text. */
export function givenFiles(given: DataTransfer): GivenFiles {
  const folders: File[] = [];
  const files: File[] = [];
  for (const item of given.items) {
    if (item.kind !== 'file') continue;
    const isFolder = item.webkitGetAsEntry?.()?.isDirectory ?? false;
    const file = item.getAsFile();
    if (file) (isFolder ? folders : files).push(file);
  }
  const isFormatted = given.types.includes('text/html') && given.getData('text/plain').trim() !== '';
  if (isFormatted && files.every(({ type }) => type.startsWith('image/'))) return { files: [], folders, paths: null };
  return { files, folders, paths: files.length + folders.length > 0 ? null : pathText(given) };
}
