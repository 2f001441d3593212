import { commonWords } from '../words/common.ts';
import type { Text } from '../words/useWords.ts';
import { asks } from './asks.ts';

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
        verb: commonWords.fine,
        async run() {
          asks.drop(id);
          return null;
        },
      },
    ],
  });
}
