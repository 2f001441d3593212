/** Where the companion finds the desktop of the process that started it. Windows has named pipes for that, and no files. */
export const socketOf = (pid: number, platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' ? `\\\\.\\pipe\\played-desktop-${pid}` : `/tmp/played-desktop-${pid}.sock`;
