import type { Point } from '../companion/desktop/desktop.ts';
import type { CompanionSwitches } from '../companion/serve.ts';
import { pictureOfDesktop, playedMac } from './playedMac.ts';
import { nativeImage } from './surfaces/nativeImage.ts';
import { screen } from './surfaces/screen.ts';

function mac() {
  const played = playedMac();
  if (!played) throw new Error('The application was not started on the desktop of a Mac.');
  return played;
}

/** What a test in another process sees of the played desktop, and what it does there as the person's own hand. */
export const macControl = {
  macDesktop() {
    const { front, apps, notification, inputSource, cursor } = mac().desktop;
    const windows = apps.flatMap(({ name, windows }) =>
      windows.map(({ title, frame, elements, dialog }) => ({
        app: name,
        title,
        frame,
        dialog: dialog?.folder ?? null,
        values: Object.fromEntries(elements.map(({ title, value = '' }) => [title, value])),
      })),
    );
    return { front: front?.name ?? null, windows, notification, inputSource, cursor };
  },
  macClick: (point: Point) => mac().desktop.click(point),
  macType: (text: string) => mac().desktop.type(text),
  macOpenApp: (name: string) => mac().desktop.openApp(name),

  /** A display as a person sees it, as a PNG file in base64. */
  async macPicture(display = 0, options: { byPerson?: boolean } = { byPerson: true }): Promise<string> {
    const { bounds } = screen.getAllDisplays()[display]!;
    const picture = await pictureOfDesktop(bounds, bounds, options);
    return nativeImage.createFromBitmap(Buffer.from(picture.data), bounds).toPNG().toString('base64');
  },

  /** Takes the place of what was set before. */
  setCompanion: (switches: CompanionSwitches) => void (mac().switches = switches),
  endCompanion: () => mac().endCompanion(),
  companionAsked: () => mac().asked,
};
