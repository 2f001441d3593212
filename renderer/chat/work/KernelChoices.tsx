import type { AssistantRunKernelPause } from '../../../core-adapter/run-step-facts/kernel/kernelRunState.ts';
import { Button } from '../../design/Button.tsx';
import type { ChatWords } from '../state/lines.ts';
import { outbox } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { useHeldKernelRecords } from './kernelRecords.ts';

const WORDS: Readonly<Record<AssistantRunKernelPause['options'][number], keyof ChatWords>> = {
  change_approach: 'tryAnotherWay',
  accept_current: 'keepAsItIs',
  stop: 'stopHere',
};

/** In the browser whose sign-ins the assistant works with. */
async function open(pages: readonly string[]) {
  const { openBrowser } = await import('../../browser/browserStore.ts');
  for (const url of pages.slice(0, MOST_PAGES)) await openBrowser(url);
}
const MOST_PAGES = 5;

/** What can be answered to a run of the agent kernel that waits. The answer goes out as a message. */
export function KernelChoices({ chatId, runId }: { chatId: string; runId: string }) {
  const { t } = useSpeech();
  const { pause } = useHeldKernelRecords(runId) ?? {};
  const pages = pause?.webCrawl?.blocked.map(({ url }) => url) ?? [];
  const answers = [
    ...(pages.length > 0 ? [t.passedPages, t.skipPages, t.stopHere] : []),
    ...(pause?.plan ? [t.followPlan] : []),
    ...(pause?.options ?? []).map(one => t[WORDS[one]] as string),
  ];
  if (answers.length === 0) return null;
  return (
    <div className="Reply-followUps">
      {pages.length > 0 && (
        <Button size="small" kind="primary" onClick={() => void open(pages)}>
          {t.openPages}
        </Button>
      )}
      {answers.map(answer => (
        <Button key={answer} size="small" onClick={() => void outbox.say(chatId, answer)}>
          {answer}
        </Button>
      ))}
    </div>
  );
}
