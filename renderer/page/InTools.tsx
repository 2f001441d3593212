import { type ReactNode, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import type { PageMenuItem } from '../../window-contract/requests/window.ts';
import { ChevronDownIcon } from '../design/icons.tsx';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import './InTools.css';

const place = createStore<{ element: HTMLElement | null }>({ element: null });
const setPlace = (element: HTMLElement | null) => place.set({ element });

/** As the `Tools` of a view whose body alone knows what it shows: the row that the body fills by `InTools`. */
export const ToolsPlace = () => <div className="ToolsPlace" ref={setPlace} />;

/** Draws in that row, while its view is the one in sight: only then it has effects. */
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

/** A menu of the system: a native view below would cover ours. Null when the person chose nothing. */
export async function chooseInMenu(items: PageMenuItem[]): Promise<string | null> {
  const chosen = await ask(api.contextMenu.popup(items));
  return isRefusal(chosen) ? null : chosen;
}

export interface PaneMenuProps {
  /** What is chosen now. */
  children: ReactNode;
  title?: string;
  onOpen(): void;
}

/** A button of that row that leads to such a menu. */
export const PaneMenu = ({ children, title, onOpen }: PaneMenuProps) => (
  <button type="button" className="PaneMenu" aria-haspopup="menu" title={title} onClick={onOpen}>
    <span>{children}</span>
    <ChevronDownIcon size={14} />
  </button>
);
