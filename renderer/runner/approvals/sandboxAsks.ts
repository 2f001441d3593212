/** Commands that an older Runner wants to start outside the sandbox. It waits for an answer, which can only be no. */
import type { UnsandboxedRequest } from '../../../core-contracts/runner/files/runChanges.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask } from '../../page/slots.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { choiceWords, sandboxWords } from './approvalWords.ts';
import type { RunChats } from './runChats.ts';

export interface SandboxAsksOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
}

export function createSandboxAsks({ api: { localRunner }, chats, asks }: SandboxAsksOptions) {
  let waiting: ReadonlyMap<string, UnsandboxedRequest> = new Map();

  async function load(): Promise<void> {
    const told = await ask(localRunner.listUnsandboxed());
    if (isRefusal(told)) return;
    const before = waiting;
    waiting = new Map(told.map(one => [one.approvalId, one]));
    for (const id of before.keys()) if (!waiting.has(id)) asks.drop(id);
    for (const [id, request] of waiting) {
      if (before.has(id)) continue;
      const chat = await chats.chatOf(request);
      if (!waiting.has(id)) continue;
      asks.put({
        id,
        chat,
        since: Date.parse(request.requestedAt ?? '') || 0,
        question: sandboxWords.question,
        about: sandboxWords.about(request.command),
        choices: [
          {
            verb: choiceWords.dontAllow,
            async run() {
              const answer = await ask(operationAnswer(localRunner.decideUnsandboxed(id, { approve: false })));
              void load();
              return isRefusal(answer) ? answer : null;
            },
          },
        ],
      });
    }
  }

  return {
    load,
    start: () => localRunner.onApprovalRequested(() => void load()),
  };
}
