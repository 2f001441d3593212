import { type ReactNode, Suspense } from 'react';
import { Skeleton } from '../design/Skeleton.tsx';
import { PlacePage } from '../page/PlacePage.tsx';
import { useStore } from '../state/createStore.ts';
import { route, session } from '../state/stores.ts';
import { useText } from '../words/useWords.ts';
import { useSettingsEntry } from './settingsEntries.ts';

export function SettingsPage({ tab, coming }: { tab: string; coming?: ReactNode }) {
  const say = useText();
  const identity = useStore(session, held => held.identity);
  const entry = useSettingsEntry(tab);
  if (!entry) return coming;
  const { id, words, title = words, Page } = entry;
  return (
    // What was asked for one person is never shown to the next.
    <PlacePage key={`${identity} ${id}`} title={say(title)} back={route.backToChat}>
      <Suspense fallback={<Skeleton lines={4} />}>
        <Page />
      </Suspense>
    </PlacePage>
  );
}
