import { useEffect, useMemo, useState } from 'react';
import { summarizeAssistantRunGrounding } from '../../../core-adapter/conversation-facts/context/grounding.ts';
import { readKernelRunProvenanceResponse } from '../../../core-adapter/conversation-facts/context/kernelRunProvenance.ts';
import type { AssistantMessageProvenance } from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { readGrounding } from '../../../core-adapter/knowledge/memories.ts';
import { ASSISTANT_KERNEL_ROUTE } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { Link } from '../../markdown/Link.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { copiedText } from '../components/ReplyText.tsx';
import { type ChatMessage, questionOf } from '../state/chatState.ts';
import type { Speech, WorkEntry } from '../state/lines.ts';
import { type LiveRun, newLiveRun } from '../state/liveRun.ts';
import { chats, modelChoice } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { workEntries } from '../work/entries.ts';
import { useKernelRecords } from '../work/kernelRecords.ts';
import { answerWithSteps } from '../work/stepsText.ts';
import { type FactValue, messageFacts } from './facts.ts';
import type { MessageDetailsProps } from './MessageDetails.tsx';

export function MessageFacts({ chatId, message }: Omit<MessageDetailsProps, 'onReport'>) {
  const speech = useSpeech();
  const runId = message.runId ?? '';
  const live = useStore(chats, held => held.get(chatId)?.runs.get(runId));
  const isKnown = (live?.run?.events.length ?? 0) > 0;
  useEffect(() => {
    if (runId && !isKnown) void chats.readRun(chatId, runId);
  }, [chatId, runId, isKnown]);
  const options = useStore(modelChoice, one => one.options);
  const nameOf = (id: string) => options.find(({ modelId }) => modelId === id)?.displayLabel ?? id;
  const contentProvenance = useKernelProvenance(message, live?.run?.route) ?? message.contentProvenance;
  const drawnOn = useDrawnOn(runId, (live?.run ?? message.durableRun)?.events ?? []);
  const steps = useSteps(message, live, speech);
  const proven = { ...message, ...(contentProvenance && { contentProvenance }) };
  const facts = messageFacts(proven, live, speech, nameOf, steps);
  if (facts.length === 0) return <p>{speech.t.noDetails}</p>;
  return (
    <>
      <dl>
        {facts.map(({ label, values }) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>
              {values.map(factValue)}
              {label === speech.t.drawnOn && drawnOn.map((words, at) => factValue(`“${words}”`, values.length + at))}
            </dd>
          </div>
        ))}
      </dl>
      {steps.length > 0 && <CopySteps chatId={chatId} message={message} steps={steps} />}
    </>
  );
}

function useSteps({ content = '', durableRun, runId }: ChatMessage, held: LiveRun | undefined, speech: Speech) {
  const live = useMemo(
    () => (held?.run ? held : durableRun && { ...newLiveRun(runId ?? ''), run: durableRun }),
    [held, durableRun, runId],
  );
  const kernel = useKernelRecords(live);
  return useMemo(() => (live ? workEntries(live, content, speech, kernel) : []), [live, content, speech, kernel]);
}

interface CopyStepsProps extends Omit<MessageDetailsProps, 'onReport'> {
  steps: readonly WorkEntry[];
}

function CopySteps({ chatId, message, steps }: CopyStepsProps) {
  const { t, language } = useSpeech();
  const common = useWords(commonWords);
  const [isCopied, setCopied] = useState(false);
  const copy = async () => {
    const chat = chats.of(chatId);
    const reply = copiedText(message.content ?? '', { message, live: chat.runs.get(message.runId ?? '') }, language);
    await navigator.clipboard.writeText(answerWithSteps(questionOf(chat, message.runId), steps, reply, t));
    setCopied(true);
  };
  return (
    <button type="button" className="MessageDetails-act" onClick={() => void copy()}>
      {isCopied ? common.copied : t.copySteps}
    </button>
  );
}

const MOST_WORDS = 160;

/** The memories and sources themselves, as far as they are still there. */
function useDrawnOn(runId: string, events: readonly AssistantRunEvent[]): string[] {
  const { memoriesUsed = [], citations = [] } = summarizeAssistantRunGrounding(runId, events) ?? {};
  const memoryIds = memoriesUsed.map(one => one.memoryId);
  const chunkIds = citations.map(one => one.chunkId);
  const { answer } = useAnswer(
    async () =>
      memoryIds.length + chunkIds.length > 0
        ? part(api.assistantMemory.resolveGrounding({ memoryIds, chunkIds }), readGrounding)
        : null,
    [...memoryIds, ...chunkIds].join(' '),
  );
  const { memories = [], chunks = [] } = answer ?? {};
  const all = new Set([...memories.map(({ content }) => content), ...chunks.map(({ title }) => title)]);
  return [...all].map(words => (words.length > MOST_WORDS ? `${words.slice(0, MOST_WORDS)}…` : words));
}

/** The agent kernel keeps it in records of its own. */
function useKernelProvenance({ runId, messageId }: ChatMessage, route: unknown): AssistantMessageProvenance | null {
  const isGiven = useStore(session, held => Boolean(held.productContextFacts?.catalog?.kernelReadRoutes));
  const asked = isGiven && runId && route === ASSISTANT_KERNEL_ROUTE ? runId : null;
  const { answer } = useAnswer(async () => (asked ? api.assistantRun.getKernelProvenance(asked) : null), asked);
  const read = readKernelRunProvenanceResponse(answer?.payload);
  const records = read?.provenance === 'recorded' ? read.record.records : [];
  return records.find(({ target }) => target.kind === 'final_reply' && target.messageId === messageId)?.text ?? null;
}

const factValue = (value: FactValue, at: number) => (
  <p key={at}>{typeof value === 'string' ? value : <Link href={value.href}>{value.text}</Link>}</p>
);
