import { Activity, lazy, Suspense, useState } from 'react';
import { Skeleton } from '../design/Skeleton.tsx';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { offered, onOffered, useOffers } from '../page/offered.ts';
import { chatOf, front, homeOf, panes, useCanAdd, usePane } from '../page/openView.ts';
import type { Tab } from '../page/panes.ts';
import { PANE_MIN } from '../page/regions.ts';
import { regions, resizePane } from '../page/sidebarPlace.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { Edge } from './Edge.tsx';
import { HandBar } from './HandBar.tsx';
import { PaneBar } from './PaneBar.tsx';
import './PanePlace.css';

const OpenBeside = lazy(async () => ({ default: (await import('./OpenBeside.tsx')).OpenBeside }));

const OFFERED = { get: () => offered, subscribe: onOffered };

/** Where there is no room for both: whether it lies over the page or behind it. */
export function useAlonePane(): 'front' | 'behind' | undefined {
  const isAlone = useStore(regions, held => held.pane === 'alone');
  const isPageInFront = useStore(front, held => held.isPage);
  return isAlone ? (isPageInFront ? 'behind' : 'front') : undefined;
}

/** Everything that is looked at beside the page. */
export function PanePlace() {
  const t = useWords(frameWords);
  const pane = usePane();
  const { pane: place, paneWidth } = useStore(regions, held => held);
  const alone = useAlonePane();
  const isPageInFront = alone === 'behind';
  const home = useStore(route, held => homeOf(held.route));
  const isOpen = place !== 'none';
  const tab = pane.tabs[pane.shown];
  const isInSight = isOpen && !isPageInFront;
  const views = useWarmViews(isInSight ? tab : undefined);
  const { views: kinds, isWhole, hasFailed } = useOffers();
  const view = kinds.find(({ kind }) => kind === tab?.kind);
  const Tools = view?.Tools;
  // Until its program has ended.
  const isWrittenIn = useStore(OFFERED, () => view?.isWrittenIn?.(tab?.ref) === true);
  const chat = chatOf(home);
  const canAdd = useCanAdd();
  return (
    <>
      {place === 'beside' && (
        <Edge label={t.paneWidth} width={paneWidth} min={PANE_MIN} side="right" onWidth={resizePane} />
      )}
      <aside
        className="Pane"
        aria-label={t.pane}
        hidden={!isOpen}
        data-alone={alone}
        // It keeps the keys that its view is about to get.
        {...(isInSight && isWrittenIn && { 'data-terminal': true, tabIndex: -1 })}
        style={place === 'beside' ? { width: paneWidth } : undefined}
      >
        {isOpen && <PaneBar pane={pane} isAlone={place === 'alone'} isPageInFront={isPageInFront} />}
        {isInSight && tab && (
          <ErrorBoundary scope="pane-tools" about={tab}>
            {Tools && (
              <Suspense fallback={<div className="Pane-tools" data-coming />}>
                <div className="Pane-tools">
                  <Tools key={tab.id} of={tab.ref} chat={chat} />
                </div>
              </Suspense>
            )}
            <HandBar tab={tab} />
          </ErrorBoundary>
        )}
        <div className="Pane-body" hidden={!isInSight}>
          {views.map(view => (
            <Activity key={view.tab.id} mode={view.isInSight ? 'visible' : 'hidden'}>
              <ShownView {...view} />
            </Activity>
          ))}
          {isInSight &&
            !tab &&
            (canAdd ? (
              <div className="Pane-view">
                <Suspense fallback={<Coming />}>
                  <OpenBeside key={home} chat={chat} />
                </Suspense>
              </div>
            ) : isWhole || hasFailed ? (
              <p className="Pane-empty">{t.nothingOpen}</p>
            ) : (
              <Coming />
            ))}
        </div>
      </aside>
    </>
  );
}

interface WarmView {
  home: string;
  tab: Tab;
  isInSight: boolean;
}

/** So many stay as they were left, with all that was typed and scrolled, while others are looked at. */
const WARM = 6;

function useWarmViews(shown: Tab | undefined): readonly WarmView[] {
  const all = useStore(panes, held => held);
  const [warm, setWarm] = useState<readonly string[]>([]);
  const tabs = new Map([...all].flatMap(([home, pane]) => pane.tabs.map(tab => [tab.id, { home, tab }])));
  const left = warm.filter(id => tabs.has(id));
  if (shown && !left.includes(shown.id)) setWarm([...left.slice(1 - WARM), shown.id]);
  else if (left.length < warm.length) setWarm(left);
  return left.map(id => ({ ...tabs.get(id)!, isInSight: id === shown?.id }));
}

function ShownView({ home, tab: { kind, ref } }: WarmView) {
  const { views, isWhole, hasFailed } = useOffers();
  const Body = views.find(view => view.kind === kind)?.Body;
  if (!Body) return !isWhole && !hasFailed && <Coming />;
  const chat = chatOf(home);
  return (
    <div className="Pane-view">
      <ErrorBoundary scope={`view-${kind}`} about={ref}>
        <Suspense fallback={<Coming />}>
          <Body of={ref} chat={chat} />
        </Suspense>
      </ErrorBoundary>
    </div>
  );
}

const Coming = () => (
  <div className="Pane-coming">
    <Skeleton lines={4} />
  </div>
);
