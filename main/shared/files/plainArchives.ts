/**
 * Electron's `fs` takes each `.asar` file for a folder: one among the person's files could be neither read nor copied. An
 * application that lies in such an archive itself needs that.
 */
export function takeArchivesForFiles(builtFolder: string, platform: { noAsar?: boolean } = process): void {
  platform.noAsar = !/\.asar(?:[/\\]|$)/i.test(builtFolder);
}
