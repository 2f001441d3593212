/** Messages that wait in the open chat for another of the person's computers: this one can only take them back. */
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { onOneLine } from '../../shared/shownText.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { OngoingWork } from '../page/slots.ts';
import { ask } from '../state/bridge.ts';
import { phoneWords } from './phoneWords.ts';

const AGAIN_MS = 20_000;

export interface QueuedElsewhereOptions {
  api: Pick<WindowApi, 'deviceQueue'>;
  now: { put(now: OngoingWork): void; drop(id: string): void };
  /** The nodes of the person's other computers that keep chats. */
  others(): readonly string[];
  clock?: Clock;
}

export function createQueuedElsewhere({ api, now, others, clock = systemClock }: QueuedElsewhereOptions) {
  let chat: string | null = null;
  let shown: readonly string[] = [];
  let turn = 0;
  let cancel: Cancel = () => {};

  function show(next: readonly string[]) {
    for (const id of shown) if (!next.includes(id)) now.drop(id);
    shown = next;
  }

  async function look(): Promise<void> {
    cancel();
    if (chat === null || others().length === 0) return show([]);
    const [of, mine] = [chat, ++turn];
    const listed = await ask(api.deviceQueue.list(of));
    if (mine !== turn) return;
    if ('ok' in listed && listed.ok) {
      const waiting = listed.items.filter(({ nodeId }) => others().includes(nodeId));
      for (const { queueId, userText } of waiting) {
        const text = onOneLine(userText ?? '');
        now.put({
          id: `elsewhere:${queueId}`,
          chat: of,
          words: { zh: phoneWords.waitsElsewhere.zh(text), en: phoneWords.waitsElsewhere.en(text) },
          stop: () => ask(api.deviceQueue.remove(of, queueId)).then(look),
        });
      }
      show(waiting.map(({ queueId }) => `elsewhere:${queueId}`));
    }
    if (shown.length > 0) cancel = clock.after(AGAIN_MS, () => void look());
  }

  return {
    look,
    view(id: string | null): void {
      turn++;
      show([]);
      chat = id;
      void look();
    },
  };
}
