/** What a file is said to be: by whoever declares its type, and by its name. */

/** Without parameters such as a character set, in lower case. */
export const declaredMimeType = (mimeType: string | null | undefined): string =>
  (mimeType ?? '').trim().toLowerCase().split(';', 1)[0]!.trim();

/** After the last dot of a file's name, in lower case; empty for a hidden file without one. */
export function fileExtension(name: string | null | undefined): string {
  const file = (name ?? '').split(/[/\\]/).at(-1)!;
  const dot = file.lastIndexOf('.');
  return dot > 0 ? file.slice(dot + 1).toLowerCase() : '';
}
