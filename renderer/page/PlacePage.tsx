import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { route } from '../state/stores.ts';
import { PageHeader, type PageHeaderProps } from './PageHeader.tsx';
import './PlacePage.css';
import { WRITES_BLANKS } from './strayPresses.ts';

export interface PlacePageProps extends Omit<PageHeaderProps, 'isPlace'> {
  /** Cards and lists, under each other in one column. */
  children: ReactNode;
  /** What stands at the end of the header. */
  actions?: ReactNode;
}

/** A place or a page of the settings. */
export function PlacePage({ children, actions, ...header }: PlacePageProps) {
  const scroller = useRef<HTMLDivElement>(null);
  useEscape(scroller);
  // Newer browsers answer with a promise, which is no clean-up.
  useLayoutEffect(() => void scroller.current?.scrollTo(0, 0), []);
  return (
    <>
      <PageHeader {...header} isPlace>
        {actions}
      </PageHeader>
      <div className="PlacePage" ref={scroller}>
        <div className="PlacePage-column">{children}</div>
      </div>
    </>
  );
}

/** Escape leads back to the chat, unless it is meant for a field or for something that is open over the page. */
function useEscape(page: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const onKeyDown = ({ key, target, defaultPrevented }: KeyboardEvent) => {
      if (key !== 'Escape' || defaultPrevented || !(target instanceof Element)) return;
      const isHere =
        target === document.body || target.closest('.SettingsSide, .Pane') || page.current?.contains(target);
      if (isHere && !target.matches(WRITES_BLANKS)) route.backToChat();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [page]);
}
