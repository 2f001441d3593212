/** What a terminal emulator answers by itself to the programs in it. Nothing among it can write or run a command. */

const MAX_REPLY = 512;
const REPORTS = [
  // Device, status, cursor, size and mode.
  String.raw`\x1b\[[\d;?>$]{0,32}[cnRty]`,
  // The focus came or went.
  String.raw`\x1b\[[IO]`,
  // The mouse.
  String.raw`\x1b\[<\d{1,4};\d{1,5};\d{1,5}[Mm]`,
  // A colour.
  String.raw`\x1b\]\d{1,3}(?:;\d{1,3})?;rgb:[\da-f]{1,4}/[\da-f]{1,4}/[\da-f]{1,4}\x1b\\`,
  // A setting.
  String.raw`\x1bP[01]\$r[\d;" mpqr]{0,20}\x1b\\`,
];
/** The mouse in the old form, whose last three characters may be any. */
const OLD_MOUSE = String.raw`\x1b\[M[\x20-\xff]{3}`;
const REPLY = new RegExp(`^(?:${REPORTS.join('|')})+$`, 'i');
const REPLY_OR_OLD_MOUSE = new RegExp(`^(?:${[...REPORTS, OLD_MOUSE].join('|')})+$`, 'i');

/** `oldMouse` only while a program has asked for the mouse, and only from the terminal's own view. */
export const isTerminalAutomaticReply = (data: unknown, { oldMouse = false } = {}): data is string =>
  typeof data === 'string' && data.length <= MAX_REPLY && (oldMouse ? REPLY_OR_OLD_MOUSE : REPLY).test(data);

/** What programs have asked of the terminal, by the numbers of its modes. */
const modeOf = (...numbers: number[]) =>
  new RegExp(String.raw`\x1b\[\?(?:[\d;]*;)?(?:${numbers.join('|')})(?:;[\d;]*)?([hl])`, 'g');
const MOUSE = modeOf(1000, 1002, 1003);
const OWN_SCREEN = modeOf(47, 1047, 1049);

function isOn(mode: RegExp, output: string, before: boolean): boolean {
  if (!output.includes('\x1b[?')) return before;
  let now = before;
  for (const [, last] of output.matchAll(mode)) now = last === 'h';
  return now;
}
/** Whether programs hear the mouse after this output; `before` where it says nothing about it. */
export const reportsMouse = (output: string, before: boolean): boolean => isOn(MOUSE, output, before);
/** Whether a program fills the screen, such as an editor. */
export const fillsScreen = (output: string, before: boolean): boolean => isOn(OWN_SCREEN, output, before);
