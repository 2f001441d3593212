import { type ReactNode, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { createStore } from '../../state/createStore.ts';
import './ChangesTools.css';

const place = createStore<{ element: HTMLElement | null }>({ element: null });
const setPlace = (element: HTMLElement | null) => place.set({ element });

/** The row over the changes. The view below fills it: it alone knows what it shows. */
export const ChangesTools = () => <div className="ChangesTools" ref={setPlace} />;

/** Draws in that row, while the view is the one in sight: only then it has effects. */
export function InTools({ children }: { children: ReactNode }) {
  const [element, setElement] = useState<HTMLElement | null>(null);
  useLayoutEffect(() => {
    const look = () => setElement(place.get().element);
    look();
    const stop = place.subscribe(look);
    return () => {
      stop();
      setElement(null);
    };
  }, []);
  return element && createPortal(children, element);
}
