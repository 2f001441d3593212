import { useLayoutEffect, useRef, useState } from 'react';
import type { ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import './ViewPlace.css';
import { followPlace } from './followPlace.ts';

export interface ViewPlaceProps {
  /** The view, as its subject has opened it in the main process. */
  id: string;
  /** For a view with requests of its own. One that cannot leave the window shrinks to a pixel while it is obscured. */
  place?: (placement: ViewPlacement) => Promise<ViewPlacedAnswer>;
}

/**
 * Where a native view lies: browser, preview, picture, terminal. It stands in the body of the pane, fills it, and is the
 * only way by which such a view comes into the window. While something of the page lies over it, its picture stands here.
 */
export function ViewPlace({ id, place }: ViewPlaceProps) {
  const element = useRef<HTMLDivElement>(null);
  const [snapshot, setSnapshot] = useState<string | null>(null);
  const latest = useRef(place);
  latest.current = place;
  useLayoutEffect(() => {
    if (!element.current) return;
    let turn = 0;
    return followPlace(element.current, async placement => {
      const mine = ++turn;
      const send = latest.current ?? (next => api.view.place(id, next));
      const answer = await ask(send(placement));
      if (mine === turn) setSnapshot((!isRefusal(answer) && placement.isObscured && answer.snapshot) || null);
    });
  }, [id]);
  return (
    <div ref={element} className="ViewPlace">
      {snapshot && <img src={snapshot} alt="" />}
    </div>
  );
}
