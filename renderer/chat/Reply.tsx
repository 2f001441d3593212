import { memo, useEffect, useMemo, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { ChevronRightIcon } from '../design/icons.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { Markdown } from '../markdown/Markdown.tsx';
import { useStore } from '../state/createStore.ts';
import { ArtifactCard } from './ArtifactCard.tsx';
import type { ChatMessage } from './chatState.ts';
import { Ending } from './Ending.tsx';
import { type LiveRun, liveReply, newLiveRun } from './liveRun.ts';
import { MessageDetails } from './MessageDetails.tsx';
import './Reply.css';
import { StatusLine } from './StatusLine.tsx';
import { chats, sending } from './stores.ts';
import { useSpeech } from './useSpeech.ts';
import { WaitCard } from './WaitCard.tsx';
import { workEntries } from './work/entries.ts';
import type { WorkEntry } from './work/lines.ts';
import { Work } from './work/Work.tsx';

export interface ReplyProps {
  chatId: string;
  message: ChatMessage;
  /** The newest message, whose actions are always in sight. */
  isLast: boolean;
}

const isBlank = (text: string | undefined) => !text?.trim();

/** A plain answer has about this many events. */
const PLAIN_EVENTS = 12;
/** Whether a run of earlier days may have done more than answer; its events are read only when somebody asks. */
const mayHaveWork = ({ durableRun: run }: ChatMessage) =>
  run !== undefined && ((run.route ?? 'chat_answer') !== 'chat_answer' || run.lastSnapshotSeq > PLAIN_EVENTS);

/** One answer, from its first sign of life to its end. */
export const Reply = memo(({ chatId, message, isLast }: ReplyProps) => {
  const speech = useSpeech();
  const { t } = speech;
  const { content = '', assistantArtifact, deviceSummaryAfterStop, durableRun } = message;
  const runId = message.runId ?? '';
  const held = useStore(chats, all => all.get(chatId)?.runs.get(runId));
  const run = held?.run ?? durableRun ?? null;
  const isOver = !run?.pending;
  const isMissing = isOver && run !== null && run.status !== 'succeeded' && isBlank(content);
  useEffect(() => {
    // What it had written, and why it ended, is not in the pages of the history.
    if (isMissing && runId) void chats.readRun(chatId, runId);
  }, [isMissing, chatId, runId]);

  // One that was stopped keeps the form that it had while it grew.
  const text = isBlank(content) && held ? liveReply(held) : content;
  const live = useMemo(() => held ?? (run && { ...newLiveRun(runId), run }), [held, run, runId]);
  const entries = useWork(live, content);
  const said = entries.findLast(({ view }) => view.type === 'said')?.view;
  return (
    <article className="Reply" aria-label={t.assistant} aria-busy={!isOver}>
      {held?.wasSeen ? (
        entries.length > 0 && <Work entries={entries} isFolded={false} />
      ) : mayHaveWork(message) ? (
        <EarlierWork chatId={chatId} runId={runId} entries={entries} isRead={(held?.run?.events.length ?? 0) > 0} />
      ) : null}
      {!isBlank(text) && <Markdown text={text} isGrowing={isBlank(content)} />}
      {assistantArtifact && <ArtifactCard artifact={assistantArtifact} />}
      {deviceSummaryAfterStop?.text && <p className="Reply-note">{deviceSummaryAfterStop.text}</p>}
      {held && !isOver && <WaitCard live={held} said={said?.type === 'said' ? said.text + text : text} />}
      {run && isOver && <Ending run={run} onAskAgain={isLast ? () => askAgain(chatId, message) : undefined} />}
      {/* One line high in every state, so that nothing moves when the answer is done. */}
      <div className="Reply-end" data-shown={isLast || undefined}>
        {held && !isOver ? (
          !held.turn?.waitingUser && <StatusLine live={held} />
        ) : (
          <>
            {run?.status === 'cancelled' && <span className="Reply-stopped">{t.stopped}</span>}
            <div className="Reply-actions">
              {!isBlank(text) && <CopyButton text={() => text} label={t.copyMessage} />}
              <MessageDetails chatId={chatId} message={message} />
            </div>
          </>
        )}
      </div>
      {isLast && isOver && <FollowUps chatId={chatId} message={message} />}
    </article>
  );
});

function useWork(live: LiveRun | null, reply: string): readonly WorkEntry[] {
  const speech = useSpeech();
  const { run, asides, turn } = live ?? {};
  const drafts = turn?.drafts;
  // Not for every word of the reply: only what these tell can change.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the run changes with all else that comes live.
  return useMemo(() => (live ? workEntries(live, reply, speech) : []), [run, asides, drafts, reply, speech]);
}

function askAgain(chatId: string, { runId }: ChatMessage) {
  const { messages, runs } = chats.of(chatId);
  const questionId = runs.get(runId ?? '')?.run?.clientMessageId;
  const question = messages.findLast(one => one.role === 'user' && (one.runId === runId || one.id === questionId));
  if (question?.content) void sending.send(chatId, question.content);
}

interface EarlierWorkProps {
  chatId: string;
  runId: string;
  entries: readonly WorkEntry[];
  isRead: boolean;
}

/** The steps of a run that nobody watched from here. */
function EarlierWork({ chatId, runId, entries, isRead }: EarlierWorkProps) {
  const { t } = useSpeech();
  const [isOpen, setOpen] = useState(false);
  const toggle = () => {
    setOpen(!isOpen);
    if (!isRead) void chats.readRun(chatId, runId);
  };
  return (
    <div className="Reply-earlier">
      <button type="button" className="Work-line" aria-expanded={isOpen} onClick={toggle}>
        <span className="Work-words">{t.steps}</span>
        <ChevronRightIcon size={14} className="Work-chevron" />
      </button>
      {isOpen && isRead && (entries.length > 0 ? <Work entries={entries} isFolded /> : <p>{t.noSteps}</p>)}
    </div>
  );
}

/** What Core proposes to ask next. */
const FollowUps = ({ chatId, message: { followUps = [] } }: Pick<ReplyProps, 'chatId' | 'message'>) =>
  followUps.length > 0 && (
    <div className="Reply-followUps">
      {followUps.map(({ id, text }) => (
        <Button key={id} size="small" onClick={() => void sending.send(chatId, text)}>
          {text}
        </Button>
      ))}
    </div>
  );
