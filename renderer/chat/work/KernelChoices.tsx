import type { AssistantRunKernelPause } from '../../../core-adapter/run-step-facts/kernel/kernelRunState.ts';
import { Button } from '../../design/Button.tsx';
import type { ChatWords } from '../state/lines.ts';
import { sending } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { useHeldKernelRecords } from './kernelRecords.ts';

const WORDS: Readonly<Record<AssistantRunKernelPause['options'][number], keyof ChatWords>> = {
  change_approach: 'tryAnotherWay',
  accept_current: 'keepAsItIs',
  stop: 'stopHere',
};

/** What can be answered to a run of the agent kernel that waits. The answer goes out as a message. */
export function KernelChoices({ chatId, runId }: { chatId: string; runId: string }) {
  const { t } = useSpeech();
  const { pause } = useHeldKernelRecords(runId) ?? {};
  const answers = [
    ...(pause?.plan ? [t.followPlan] : []),
    ...(pause?.options ?? []).map(one => t[WORDS[one]] as string),
  ];
  if (answers.length === 0) return null;
  return (
    <div className="Reply-followUps">
      {answers.map(answer => (
        <Button key={answer} size="small" onClick={() => void sending.say(chatId, answer)}>
          {answer}
        </Button>
      ))}
    </div>
  );
}
