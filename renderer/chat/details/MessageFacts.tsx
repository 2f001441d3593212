import { useEffect } from 'react';
import { summarizeAssistantRunGrounding } from '../../../core-adapter/conversation-facts/context/grounding.ts';
import { readKernelRunProvenanceResponse } from '../../../core-adapter/conversation-facts/context/kernelRunProvenance.ts';
import type { AssistantMessageProvenance } from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { readGrounding } from '../../../core-adapter/knowledge/memories.ts';
import { ASSISTANT_KERNEL_ROUTE } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { Link } from '../../markdown/Markdown.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';
import type { ChatMessage } from '../state/chatState.ts';
import { chats, modelChoice } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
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
  const facts = messageFacts({ ...message, ...(contentProvenance && { contentProvenance }) }, live, speech, nameOf);
  if (facts.length === 0) return <p>{speech.t.noDetails}</p>;
  return (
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
