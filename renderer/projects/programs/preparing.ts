/** While the Runner gets a folder ready for a command, that stands on the message field of the chat, with its way out. */
import { LOCAL_RUNNER_PREPARING_TERMINAL_PHASES } from '../../../core-contracts/runner/files/runnerActivity.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { OngoingWork } from '../../page/slots.ts';
import type { RunChats } from '../../runner/approvals/runChats.ts';
import { ask } from '../../state/bridge.ts';
import { programWords } from './programWords.ts';

export interface PreparingOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf'>;
  now: { put(one: OngoingWork): void; drop(id: string): void };
}

export function followPreparing({ api: { localRunner }, chats, now }: PreparingOptions): () => void {
  /** Those that go on, since the chat of one may be known only after its end. */
  const open = new Set<string>();
  return localRunner.onActivity(async activity => {
    if (activity.type !== 'preparing' || activity.runId === null) return;
    const { runId, rootId, commandId, phase, done, total, cancel } = activity;
    const id = `preparing:${commandId ?? runId}`;
    if (LOCAL_RUNNER_PREPARING_TERMINAL_PHASES.includes(phase)) {
      open.delete(id);
      now.drop(id);
      return;
    }
    open.add(id);
    const chat = await chats.chatOf({ runId, rootId });
    if (chat === null || !open.has(id)) return;
    const command = cancel === 'command' && commandId !== null ? [commandId] : [];
    now.put({
      id,
      chat,
      words: programWords.preparing,
      ...(done !== null && total !== null && total > 0 && { progress: [done, total] as const }),
      ...(cancel && { stop: () => ask(localRunner.cancelPreparing(runId, ...command)) }),
    });
  });
}
