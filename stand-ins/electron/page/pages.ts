import type { WebContents } from '../webContents.ts';
import type { WebFrameMain } from './frames.ts';

const all = new Map<number, WebContents>();

export const pages = {
  add(contents: WebContents) {
    all.set(contents.id, contents);
    pages.created(contents);
  },
  created: (_contents: WebContents) => {},
  remove: (contents: WebContents) => void all.delete(contents.id),
  get: (id: number) => all.get(id),
  all: () => [...all.values()],
};

interface Owned {
  contents: WebContents;
  frame: WebFrameMain;
}
const frames = new Map<string, Owned>();

/** Which page and frame a frame id of the browser belongs to. */
export const frameOwners = {
  add: (contents: WebContents, frame: WebFrameMain) => void frames.set(frame.id, { contents, frame }),
  remove: (frame: WebFrameMain) => void frames.delete(frame.id),
  get: (id: string) => frames.get(id),
  of: (owner: WebContents) =>
    [...frames.values()].filter(({ contents }) => contents === owner).map(({ frame }) => frame),
};
