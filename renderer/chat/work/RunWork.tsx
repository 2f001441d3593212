import { useMemo, useState } from 'react';
import { ChevronRightIcon } from '../../design/icons.tsx';
import type { ChatMessage } from '../chatState.ts';
import { type LiveRun, newLiveRun } from '../liveRun.ts';
import { chats } from '../stores.ts';
import { useSpeech } from '../useSpeech.ts';
import { workEntries } from './entries.ts';
import type { WorkEntry } from './lines.ts';
import { Work } from './Work.tsx';

/** A plain answer has about this many events. */
const PLAIN_EVENTS = 12;
/** Whether a run of earlier days may have done more than answer; its events are read only when somebody asks. */
const mayHaveWork = ({ durableRun: run }: ChatMessage) =>
  run !== undefined && ((run.route ?? 'chat_answer') !== 'chat_answer' || run.lastSnapshotSeq > PLAIN_EVENTS);

export interface RunWorkProps {
  chatId: string;
  message: ChatMessage;
  live: LiveRun | undefined;
}

/** What a run did beside its reply: in sight where it happened before the person's eyes, else on request. */
export function RunWork({ chatId, message, live }: RunWorkProps) {
  const { content = '', durableRun } = message;
  const runId = message.runId ?? '';
  const known = live ?? (durableRun && { ...newLiveRun(runId), run: durableRun });
  const entries = useEntries(known, content);
  if (live?.wasSeen) return entries.length > 0 && <Work entries={entries} isFolded={false} />;
  if (!mayHaveWork(message)) return null;
  return <EarlierWork chatId={chatId} runId={runId} entries={entries} isRead={(live?.run?.events.length ?? 0) > 0} />;
}

function useEntries(live: LiveRun | undefined, reply: string): readonly WorkEntry[] {
  const speech = useSpeech();
  const { run, asides, turn } = live ?? {};
  const drafts = turn?.drafts;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the run changes with every word of its reply.
  return useMemo(() => (live ? workEntries(live, reply, speech) : []), [run, asides, drafts, reply, speech]);
}

interface EarlierWorkProps {
  chatId: string;
  runId: string;
  entries: readonly WorkEntry[];
  isRead: boolean;
}

function EarlierWork({ chatId, runId, entries, isRead }: EarlierWorkProps) {
  const { t } = useSpeech();
  const [isOpen, setOpen] = useState(false);
  const toggle = () => {
    setOpen(!isOpen);
    if (!isRead) void chats.readRun(chatId, runId);
  };
  return (
    <div className="Work-earlier">
      <button type="button" className="Work-line" aria-expanded={isOpen} onClick={toggle}>
        <span className="Work-words">{t.steps}</span>
        <ChevronRightIcon size={14} className="Work-chevron" />
      </button>
      {isOpen && isRead && (entries.length > 0 ? <Work entries={entries} isFolded /> : <p>{t.noSteps}</p>)}
    </div>
  );
}
