/**
 * After a restart the main process follows only the runs of chats that are opened. So the window remembers which runs had
 * not ended when it last heard of them, and asks Core about these alone whether they wait for the person.
 */

import {
  type AssistantRunWaitingUser,
  readAssistantRunWaitingUserSnapshot,
} from '../../core-adapter/conversation-facts/progress/waitingUser.ts';
import { isAssistantRunTerminalStatusV1 } from '../../core-adapter/fact-forms/assistantRunStatus.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { ask, isRefusal } from '../state/bridge.ts';
import type { KeptByConversation } from '../state/keptByConversation.ts';

/** The newest ones: whoever left more behind sees the others when they open them. */
const MOST_CHATS = 20;

export interface OpenRunsOptions {
  api: Pick<WindowApi, 'on' | 'run'>;
  /** The runs of each chat that had not ended. */
  kept: Pick<KeptByConversation<readonly string[]>, 'get' | 'of' | 'set'>;
  /** Null where the run doesn't wait. */
  waits(conversationId: string, runId: string, wait: AssistantRunWaitingUser | null): void;
}

export function createOpenRuns({ api, kept, waits }: OpenRunsOptions) {
  /** What the main process tells of by itself. */
  const followed = new Set<string>();
  let looking: Promise<void> | null = null;

  function note(chat: string, runId: string, isOpen: boolean) {
    const held = kept.of(chat) ?? [];
    if (held.includes(runId) === isOpen) return;
    const next = isOpen ? [...held, runId] : held.filter(one => one !== runId);
    kept.set(chat, next.length > 0 ? next : undefined);
  }

  async function lookAt(chat: string, runId: string): Promise<void> {
    if (followed.has(runId)) return;
    const answer = await ask(api.run.get(runId));
    // By then its chat may have been opened.
    if (followed.has(runId)) return;
    const run = isRefusal(answer) ? null : answer.run;
    if (isRefusal(answer) ? answer.status === 404 : isRecord(run) && isAssistantRunTerminalStatusV1(run['status'])) {
      note(chat, runId, false);
      waits(chat, runId, null);
    } else if (isRecord(run)) {
      const told = own(run, 'waitingUser') ?? null;
      const wait = readAssistantRunWaitingUserSnapshot(told);
      // One that does not read says nothing.
      if (wait || told === null) waits(chat, runId, wait);
    }
  }
  const lookIn = async (chat: string) => {
    for (const runId of kept.of(chat) ?? []) await lookAt(chat, runId);
  };
  async function lookAround() {
    for (const chat of [...kept.get().keys()].slice(-MOST_CHATS).reverse()) await lookIn(chat);
  }

  return {
    start: () =>
      api.on('runtime:run', ({ sessionId, runId, run }) => {
        followed.add(runId);
        note(sessionId, runId, !isAssistantRunTerminalStatusV1(run.status));
      }),
    lookIn,
    /** One request after the other, and none where nothing was left open. */
    look(): Promise<void> {
      looking ??= lookAround().finally(() => {
        looking = null;
      });
      return looking;
    },
  };
}
