/** What lies over the page. A native view would hide it, so whoever places one looks here first. */
import { createListeners } from '../../shared/listeners.ts';

const open = new Set<Element>();
const changes = createListeners();

/** For the outermost element of each dialog, menu and tooltip: `<Popup ref={covering}>`. */
export function coverRef(element: Element | null) {
  if (!element) return;
  open.add(element);
  changes.tell();
  return () => {
    open.delete(element);
    changes.tell();
  };
}

export const isAnythingOpen = () => open.size > 0;
/** Whether the person has something open there. A tooltip stays for as long as its button has the focus. */
export const isAnythingInUse = () => [...open].some(element => !element.matches('.Tooltip'));
export const onCovers = changes.add;

/** Whether something lies over this place. */
export const isCovered = ({ left, right, top, bottom }: DOMRect): boolean =>
  [...open].some(element => {
    const over = element.getBoundingClientRect();
    return over.left < right && over.right > left && over.top < bottom && over.bottom > top;
  });
