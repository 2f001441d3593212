import { commonWords } from '../words/common.ts';
import type { Text } from '../words/useWords.ts';
import { notices } from './asks.ts';
import type { AskChoice } from './slots.ts';

/** Stands on the message field of a chat until the person has seen it, or has taken what it offers. */
export function say(chat: string, id: string, question: Text, about = '', offer: AskChoice | null = null) {
  const over = (run: AskChoice['run']) => async () => {
    const refusal = await run();
    if (!refusal) notices.drop(id);
    return refusal;
  };
  const seen = { verb: offer ? commonWords.dismiss : commonWords.fine, run: over(async () => null) };
  const offered = offer ? [{ ...offer, run: over(offer.run) }] : [];
  notices.put({
    id,
    chat,
    since: Date.now(),
    question,
    ...(about && { about }),
    choices: offer?.kind === 'primary' ? [...offered, seen] : [seen, ...offered],
  });
}
