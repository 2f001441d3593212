/** Whether merging a long chat stays in step with its length. */
import { mergeStableChatMessages } from '../../core-adapter/conversation-facts/messages/messageStability.ts';
import { median, workTime } from '../timing.ts';

const ROUNDS = 15;
const WARM_UP = 3;

/** Questions and replies as Core stores them, each reply with the run that wrote it. */
const storedMessages = (count: number) =>
  Array.from({ length: count }, (_, place) => {
    const turn = Math.floor(place / 2);
    const runId = `run_${turn}`;
    const createdAt = new Date(1_767_072_000_000 + place * 1_000).toISOString();
    const message = { conversationSeq: place + 1, runId, createdAt, content: `Words of message ${place}.` };
    if (place % 2 === 0) return { ...message, role: 'user', messageId: `question_${turn}` };
    const events = [1, 2, 3].map(seq => ({ seq, eventId: `event_${turn}_${seq}`, type: 'run_progress_step' }));
    return { ...message, role: 'assistant', messageId: `reply_${turn}`, durableRun: { runId, events, eventCount: 3 } };
  });

/** The same chat as the window saw it begin: its own questions, and replies that had no id yet. */
const firstSeen = (count: number) =>
  storedMessages(count).map(({ messageId, conversationSeq: _, ...message }) =>
    message.role === 'user' ? { ...message, id: messageId, clientMessageId: messageId } : message,
  );

export async function run(): Promise<{ name: string; ratio: number; aim: number }[]> {
  const chats = [5_000, 10_000].map(count => {
    const visible = mergeStableChatMessages([], firstSeen(count));
    const incoming = storedMessages(count);
    return () => {
      const { length } = mergeStableChatMessages(visible, incoming);
      if (length !== count) throw new Error(`${count} messages became ${length}.`);
    };
  });
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const [half = 0, whole = 0] = chats.map(workTime);
    if (round >= 0) ratios.push(whole / half);
  }
  return [{ name: 'merge 10,000 messages, against 5,000', ratio: median(ratios), aim: 2.5 }];
}
