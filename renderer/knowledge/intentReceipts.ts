/** Tells what came of a message that was written by a template, beside its answer. */
import {
  readAssistantRunIntentReceipt,
  readAssistantRunIntentReceiptDetail,
} from '../../core-adapter/run-stream/runCreateFields.ts';
import { asSeen } from '../../shared/shownText.ts';
import { outbox } from '../chat/state/stores.ts';
import { say } from '../page/say.ts';
import type { AskChoice } from '../page/slots.ts';
import type { Text } from '../words/useWords.ts';
import { areaWords } from './agents/areaWords.ts';
import { agents, memories } from './stores.ts';

function told(answer: unknown, chat: string): { question: Text; about?: string; choice?: AskChoice } | null {
  const receipt = readAssistantRunIntentReceipt(answer);
  if (!receipt) return null;
  const { rewrite, watchId, routineId } = readAssistantRunIntentReceiptDetail(receipt.detail);
  const { memoryId: id } = receipt;
  if (id) {
    const forget = () => memories.forget({ id }, agents.get().list.find(one => one.conversationId === chat)?.id);
    return { question: areaWords.isRemembered, choice: { verb: areaWords.forget, run: forget } };
  }
  if (rewrite) {
    const use = async () => {
      const [written, better] = [outbox.textOf(chat), asSeen(rewrite.text)];
      outbox.write(chat, written.trim() === '' ? better : `${written}\n\n${better}`);
      return null;
    };
    return {
      question: areaWords.isRewritten,
      about: rewrite.text,
      choice: { verb: areaWords.use, kind: 'primary', run: use },
    };
  }
  if (watchId) return { question: areaWords.isWatched };
  return routineId ? { question: areaWords.isRoutine } : null;
}

export function tellReceipt(answer: unknown, chat: string, messageId: string): void {
  const { question, about, choice } = told(answer, chat) ?? {};
  if (question) say(chat, `intent:${messageId}`, question, about, choice);
}
