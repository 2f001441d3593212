import { useState } from 'react';
import type { AssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { ChevronRightIcon } from '../../design/icons.tsx';
import type { ChatMessage } from '../state/chatState.ts';
import type { WorkEntry } from '../state/lines.ts';
import { type LiveRun, newLiveRun } from '../state/liveRun.ts';
import { statusOf } from '../state/statusWords.ts';
import { chats } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { mayHaveWork, workEntries } from './entries.ts';
import { useKernelRecords } from './kernelRecords.ts';
import { usePaced } from './usePaced.ts';
import { Work, WorkOf } from './Work.tsx';

export { KernelChoices } from './KernelChoices.tsx';

export interface RunWorkProps {
  chatId: string;
  message: ChatMessage;
  live: LiveRun | undefined;
}

/** What a run did beside its reply: in sight where it happened before the person's eyes, else on request. */
export const RunWork = (props: RunWorkProps) => (
  <WorkOf value={props.message.runId ?? ''}>
    <Steps {...props} />
  </WorkOf>
);

function Steps({ chatId, message, live }: RunWorkProps) {
  const { content = '', durableRun } = message;
  const runId = message.runId ?? '';
  const known = live?.run ? live : durableRun && { ...newLiveRun(runId), run: durableRun };
  const [isOpen, setOpen] = useState(false);
  const kernel = useKernelRecords(known);
  const entries = useEntries(known, content, kernel);
  const speech = useSpeech();
  const now = live?.run?.pending ? statusOf(live, speech).text : undefined;
  if (live?.wasSeen) return entries.length > 0 && <Work entries={entries} now={now} />;
  if (!mayHaveWork(message)) return null;
  const isRead = (live?.run?.events.length ?? 0) > 0;
  const toggle = () => {
    setOpen(!isOpen);
    if (!isRead) void chats.readRun(chatId, runId);
  };
  return <EarlierWork entries={entries} isOpen={isOpen} isRead={isRead} onToggle={toggle} />;
}

function useEntries(
  live: LiveRun | undefined,
  reply: string,
  kernel: AssistantRunKernelReadPlane | null,
): readonly WorkEntry[] {
  const speech = useSpeech();
  const { run, asides, turn } = live ?? {};
  const drafts = turn?.drafts;
  // Not the whole run, which changes with every word of its reply.
  return usePaced(
    () => (live ? workEntries(live, reply, speech, kernel) : []),
    [run, asides, drafts, reply, speech, kernel],
  );
}

interface EarlierWorkProps {
  entries: readonly WorkEntry[];
  isOpen: boolean;
  isRead: boolean;
  onToggle(): void;
}

function EarlierWork({ entries, isOpen, isRead, onToggle }: EarlierWorkProps) {
  const { t } = useSpeech();
  return (
    <div className="Work-earlier">
      <button type="button" className="Work-line" aria-expanded={isOpen} onClick={onToggle}>
        <span className="Work-words">{t.steps}</span>
        <ChevronRightIcon size={14} className="Work-chevron" />
      </button>
      {isOpen && isRead && (entries.length > 0 ? <Work entries={entries} /> : <p>{t.noSteps}</p>)}
    </div>
  );
}
