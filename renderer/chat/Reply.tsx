import { memo, useEffect, useMemo, useState } from 'react';
import { UI_COMPONENT_REJECTED_STEP_ID, UI_COMPONENT_STEP_ID } from '../../core-contracts/ui-components/values.ts';
import { asSeen } from '../../shared/shownText.ts';
import { MessageFiles } from '../attachments/MessageFiles.tsx';
import { Button } from '../design/Button.tsx';
import { StopIcon } from '../design/icons.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { copyMarkdown } from '../markdown/copyMarkdown.ts';
import { Markdown } from '../markdown/Markdown.tsx';
import { ReadAloud } from '../speech/ReadAloud.tsx';
import { useStore } from '../state/createStore.ts';
import { laterModule, useLaterModule } from '../state/later.ts';
import { AnswerParts } from './AnswerParts.tsx';
import { ArtifactCard } from './ArtifactCard.tsx';
import { focusComposer } from './composer/focusComposer.ts';
import { MessageDetails } from './details/MessageDetails.tsx';
import { Ending } from './Ending.tsx';
import { authorOf, Origin } from './Origin.tsx';
import { useAnswerMenu, useReport } from './ReportAnswer.tsx';
import { type ChatMessage, questionOf, SEARCH_ROUTE } from './state/chatState.ts';
import { goesOnBehind, type LiveRun, liveReply } from './state/liveRun.ts';
import './Reply.css';
import { StatusLine } from './StatusLine.tsx';
import { chats, outbox } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

export interface ReplyProps {
  chatId: string;
  message: ChatMessage;
  /** The newest message, whose actions are always in sight. */
  isLast: boolean;
}

const isBlank = (text: string | undefined) => !text?.trim();

/** The readers of all that a run can do are many, and the first picture does without them. */
const runWork = laterModule(() => import('./work/RunWork.tsx'));
const afterReply = laterModule(() => import('./AfterReply.tsx'));
const runPictures = laterModule(() => import('./pictures/RunPictures.tsx'));
const withComponents = laterModule(() => import('./components/ReplyText.tsx'));
requestIdleCallback(
  () => void Promise.all([runWork.load(), afterReply.load(), runPictures.load(), withComponents.load()]),
);

/** One answer, from its first sign of life to its end. */
export const Reply = memo(({ chatId, message, isLast }: ReplyProps) => {
  const speech = useSpeech();
  const { t, language } = speech;
  const { content = '', artifactCard, assistantArtifact, deviceSummaryAfterStop, durableRun } = message;
  const runId = message.runId ?? '';
  const held = useStore(chats, all => all.get(chatId)?.runs.get(runId));
  const run = held?.run ?? durableRun ?? null;
  const isOver = !run?.pending;
  const hasFailed = run?.status === 'failed' || run?.status === 'timed_out';
  const isCutOff = run?.status === 'cancelled' && isBlank(content);
  const hasMore = isOver && (hasFailed || isCutOff || run?.route === SEARCH_ROUTE);
  useEffect(() => {
    // What it had written, why it ended, and on what it rests is not in the pages of the history.
    if (runId && hasMore) void chats.readRun(chatId, runId);
  }, [hasMore, chatId, runId]);

  // One that was stopped keeps the form that it had while it grew.
  const text = isBlank(content) && held ? liveReply(held) : content;
  const isCutShort = isBlank(content) || (run !== null && isOver && run.status !== 'succeeded');
  const work = useLaterModule(runWork);
  const pictures = useLaterModule(runPictures);
  const hasComponents = useHasComponents(message, held);
  const parts = useLaterModule(withComponents, hasComponents);
  const after = useLaterModule(afterReply, isOver);
  // Its results come a moment after the run has ended: the buttons below are there once nothing pushes them down any more.
  const isToCome = !assistantArtifact && (isBlank(content) || Boolean(artifactCard));
  const isWhole = !isToCome || !held?.wasSeen || run?.status !== 'succeeded';
  const isGoing = useForAWhile(!isOver, isOver && held?.wasSeen === true && !(isWhole && after));
  const { report, dialog } = useReport(message);
  const copied = () => (hasComponents && parts ? parts.copiedText(text, { message, live: held }, language) : text);
  const offerMenu = useAnswerMenu(copied, report);
  return (
    <article
      className="Reply"
      aria-label={authorOf(message, t) ?? t.assistant}
      aria-busy={isGoing && !held?.turn?.waitingUser}
      onContextMenu={offerMenu}
    >
      <h2 className="Unseen">{authorOf(message, t) ?? t.assistant}</h2>
      <Origin message={message} />
      {work && <work.RunWork chatId={chatId} message={message} live={held} />}
      {pictures && <pictures.RunPictures chatId={chatId} runId={runId} live={held} />}
      {hasComponents && parts ? (
        <parts.ReplyText
          chat={chatId}
          runId={runId}
          message={message}
          live={held}
          text={isBlank(text) ? '' : text}
          isGrowing={isCutShort}
        />
      ) : (
        !isBlank(text) && <Markdown text={text} isGrowing={isCutShort} />
      )}
      {run && <AnswerParts chat={chatId} run={run} />}
      <MessageFiles attachments={message.attachments} />
      {assistantArtifact && <ArtifactCard chat={chatId} artifact={assistantArtifact} />}
      {after && isOver && <after.AfterReply message={message} live={held} />}
      {deviceSummaryAfterStop?.text && <p className="Reply-note">{deviceSummaryAfterStop.text}</p>}
      {run && isOver && <Ending run={run} onAskAgain={isLast ? () => askAgain(chatId, message) : undefined} />}
      {/* One line high in every state, so that nothing moves when the answer is done. */}
      <div className="Reply-end" data-shown={isLast || undefined}>
        {held && isGoing ? (
          <StatusLine chat={chatId} live={held} />
        ) : (
          <>
            {held && goesOnBehind(held) && <StatusLine chat={chatId} live={held} />}
            {run?.status === 'cancelled' && (
              <span className="Reply-stopped">
                <StopIcon size={14} />
                {t.stopped}
                {isLast && (
                  <Button kind="quiet" size="small" onClick={() => askAgain(chatId, message)}>
                    {t.askAgain}
                  </Button>
                )}
              </span>
            )}
            <div className="Reply-actions">
              {!isBlank(text) && <CopyButton text={copied} label={t.copyMessage} write={copyMarkdown} />}
              {!isBlank(text) && message.messageId && <ReadAloud chat={chatId} messageId={message.messageId} />}
              <MessageDetails chatId={chatId} message={message} onReport={report} />
            </div>
          </>
        )}
      </div>
      {isLast && work && <work.KernelChoices chatId={chatId} runId={runId} />}
      {isLast && isOver && <FollowUps chatId={chatId} message={message} />}
      {dialog}
    </article>
  );
});

const RESULTS_MS = 3_000;

/** True while it goes on, and for a few seconds more where something is still to come. */
function useForAWhile(goesOn: boolean, isToCome: boolean): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (!isToCome) return;
    const timer = setTimeout(() => setLate(true), RESULTS_MS);
    return () => clearTimeout(timer);
  }, [isToCome]);
  return goesOn || (isToCome && !isLate);
}

/** Whether something stands in the text. This is asked with each piece, so it only looks. */
function useHasComponents({ uiComponentFacts, durableRun }: ChatMessage, live: LiveRun | undefined): boolean {
  const events = (live?.run ?? durableRun)?.events;
  const isInRun = useMemo(() => events?.some(({ payload }) => isComponentStep(payload)) ?? false, [events]);
  return isInRun || (uiComponentFacts?.length ?? 0) > 0 || (live?.drafts.length ?? 0) > 0;
}
const isComponentStep = ({ stepId }: Readonly<Record<string, unknown>>) =>
  stepId === UI_COMPONENT_STEP_ID || stepId === UI_COMPONENT_REJECTED_STEP_ID;

function askAgain(chatId: string, { runId }: ChatMessage) {
  const question = questionOf(chats.of(chatId), runId);
  if (question) void outbox.say(chatId, question);
  // The button goes away, and would take the focus along.
  focusComposer();
}

/** What Core proposes to ask next. */
const FollowUps = ({ chatId, message: { followUps = [] } }: Pick<ReplyProps, 'chatId' | 'message'>) =>
  followUps.length > 0 && (
    <div className="Reply-followUps">
      {followUps.map(({ id, text }) => (
        <Button key={id} size="small" onClick={() => void outbox.say(chatId, asSeen(text))}>
          {text}
        </Button>
      ))}
    </div>
  );
