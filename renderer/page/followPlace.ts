/** Follows the place that the page keeps free for a native view. */
import { sameJson } from '../../shared/json.ts';
import type { ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { isAnythingOpen, isCovered, onCovers } from '../design/covers.ts';
import { api } from '../state/bridge.ts';

/** Wherever the element goes, something that lies beside it or around it changes its size. */
function surroundings(element: Element): Element[] {
  const around: Element[] = [];
  for (let at = element; at.parentElement; at = at.parentElement) around.push(...at.parentElement.children);
  return around;
}

/** Tells each new placement once. When it ends, the view is out of sight. */
export function followPlace(element: Element, tell: (placement: ViewPlacement) => void): () => void {
  let told: ViewPlacement | null = null;
  const say = (next: ViewPlacement) => {
    if (sameJson(next, told)) return;
    told = next;
    tell(next);
  };
  function look() {
    const place = element.getBoundingClientRect();
    const zoom = api.zoomFactor();
    const [left, top, right, bottom] = [place.left, place.top, place.right, place.bottom].map(edge =>
      // Each edge is rounded, so that no line of the page is left between them and the view.
      Math.round(edge * zoom),
    ) as [number, number, number, number];
    const bounds = { x: left, y: top, width: right - left, height: bottom - top };
    const isShown = bounds.width > 0 && bounds.height > 0;
    say({ bounds, isShown, isObscured: isAnythingOpen() && isCovered(place) });
  }

  let frame = 0;
  /** What has opened finds its place, slides in and may be moved: it is followed as long as it is there. */
  const followCovers = () => {
    cancelAnimationFrame(frame);
    look();
    if (isAnythingOpen()) frame = requestAnimationFrame(followCovers);
  };
  const observer = new ResizeObserver(look);
  for (const one of surroundings(element)) observer.observe(one);
  addEventListener('resize', look);
  const stopCovers = onCovers(followCovers);
  followCovers();
  return () => {
    cancelAnimationFrame(frame);
    observer.disconnect();
    removeEventListener('resize', look);
    stopCovers();
    if (told) say({ ...told, isShown: false });
  };
}
