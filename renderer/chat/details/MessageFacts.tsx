import { useEffect } from 'react';
import { readKernelRunProvenanceResponse } from '../../../core-adapter/conversation-facts/context/kernelRunProvenance.ts';
import type { AssistantMessageProvenance } from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import { ASSISTANT_KERNEL_ROUTE } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { Link } from '../../markdown/Markdown.tsx';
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
  const facts = messageFacts({ ...message, ...(contentProvenance && { contentProvenance }) }, live, speech, nameOf);
  if (facts.length === 0) return <p>{speech.t.noDetails}</p>;
  return (
    <dl>
      {facts.map(({ label, values }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{values.map(factValue)}</dd>
        </div>
      ))}
    </dl>
  );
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
