import { commonWords } from '../words/common.ts';
import type { Text } from '../words/useWords.ts';
import { notices } from './asks.ts';

/** Stands on the message field of a chat until the person has seen it. */
export function say(chat: string, id: string, question: Text, about = '') {
  notices.put({
    id,
    chat,
    since: Date.now(),
    question,
    ...(about && { about }),
    choices: [
      {
        verb: commonWords.fine,
        async run() {
          notices.drop(id);
          return null;
        },
      },
    ],
  });
}
