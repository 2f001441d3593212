import { useEffect, useMemo, useState } from 'react';
import { readAssistantRunScreenshot } from '../../../core-adapter/conversation-facts/progress/runObservations.ts';
import { Button } from '../../design/Button.tsx';
import { useStore } from '../../state/createStore.ts';
import type { LiveRun } from '../state/liveRun.ts';
import { chats } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { lookForPictures, picturedRuns } from './picturedRuns.ts';
import { RunPicture } from './RunPicture.tsx';

/** Each is loaded when it is shown, so a long run shows only its newest by itself. */
const SHOWN = 6;

export interface RunPicturesProps {
  chatId: string;
  runId: string;
  live: LiveRun | undefined;
}

/** The screenshots that a run kept of what it did. */
export function RunPictures({ chatId, runId, live }: RunPicturesProps) {
  const { t, language } = useSpeech();
  const [isWhole, setWhole] = useState(false);
  const events = live?.run?.events;
  const kept = useMemo(
    () => (events ?? []).flatMap(({ payload }) => readAssistantRunScreenshot(payload) ?? []),
    [events],
  );
  const isUnread = runId !== '' && !live?.wasSeen && !live?.run?.events.length;
  const hasSome = useStore(picturedRuns, runs => runs.has(runId));
  useEffect(() => {
    if (isUnread) lookForPictures();
  }, [isUnread]);
  useEffect(() => {
    if (isUnread && hasSome) void chats.readRun(chatId, runId);
  }, [isUnread, hasSome, chatId, runId]);
  if (!live || kept.length === 0) return null;
  return (
    <section className="RunPictures" aria-label={t.screenshots}>
      {!isWhole && kept.length > SHOWN && (
        <Button size="small" onClick={() => setWhole(true)}>
          {t.allScreenshots(kept.length)}
        </Button>
      )}
      {kept.slice(isWhole ? 0 : -SHOWN).map(({ screenshot: { ref, maskApplied }, localizedTitle }) => (
        <RunPicture
          key={ref}
          runId={live.runId}
          pictureRef={ref}
          title={localizedTitle?.[language] ?? t.screenshot}
          isUnmasked={maskApplied === false}
        />
      ))}
    </section>
  );
}
