import { asks } from '../page/asks.ts';
import type { Text } from '../words/useWords.ts';
import { phoneWords } from './phoneWords.ts';

/** Stands on the message field of a chat until the person has seen it. */
export function say(chat: string, id: string, question: Text, about = '') {
  asks.put({
    id,
    chat,
    since: Date.now(),
    question,
    isWhole: true,
    ...(about && { about }),
    choices: [
      {
        verb: phoneWords.fine,
        async run() {
          asks.drop(id);
          return null;
        },
      },
    ],
  });
}
