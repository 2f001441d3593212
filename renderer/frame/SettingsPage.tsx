import { type ReactNode, Suspense } from 'react';
import { Skeleton } from '../design/Skeleton.tsx';
import { PlacePage } from '../page/PlacePage.tsx';
import { route } from '../state/stores.ts';
import { useText } from '../words/useWords.ts';
import { useSettingsEntry } from './settingsEntries.ts';

export function SettingsPage({ tab, coming }: { tab: string; coming?: ReactNode }) {
  const say = useText();
  const entry = useSettingsEntry(tab);
  if (!entry) return coming;
  const { id, words, title = words, Page } = entry;
  return (
    <PlacePage key={id} title={say(title)} back={route.backToChat}>
      <Suspense fallback={<Skeleton lines={4} />}>
        <Page />
      </Suspense>
    </PlacePage>
  );
}
