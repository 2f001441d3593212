import { closeMedia } from '../../viewers/shownMedia.ts';
import { closePicture } from '../../viewers/shownPicture.ts';

/** By what the files view was opened with. */
const shown = new Map<string, string>();

/** A files view has one picture, sound or film at a time: another one, or null, closes it. */
export function showInViewer(of: unknown, viewId: string | null): void {
  const view = JSON.stringify(of);
  const before = shown.get(view);
  if (before === (viewId ?? undefined)) return;
  if (viewId === null) shown.delete(view);
  else shown.set(view, viewId);
  if (before === undefined) return;
  closePicture(before);
  closeMedia(before);
}
