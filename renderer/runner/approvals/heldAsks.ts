/** What commands did and the Runner took back, since the person should decide: many deletions, files that start programs, work in a copy. */
import { fileBatchOperationText } from '../../../core-contracts/runner/files/fileBatchWords.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { OperationResult } from '../../../window-contract/requests/operation.ts';
import { done } from '../../page/operation.ts';
import type { Ask, AskChoice } from '../../page/slots.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import type { Language } from '../../state/settings.ts';
import { heldWords } from './heldWords.ts';
import type { RunChats } from './runChats.ts';

export interface HeldAsksOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  language(): Language;
  Fields: NonNullable<Ask['Fields']>;
}

interface Held {
  id: string;
  runId: string | null;
  createdAt: string | null;
  question: Ask['question'];
  about: Ask['question'];
  choices: AskChoice[];
  /** What it is about, line by line. */
  read(): Promise<string | Refusal>;
}

export function createHeldAsks({ api, chats, asks, language, Fields }: HeldAsksOptions) {
  const { localRunner } = api;
  /** Of each folder. */
  const held = new Map<string, Map<string, Held>>();
  let session = 0;

  const choice = (
    rootId: string,
    verb: AskChoice['verb'],
    request: () => Promise<OperationResult<unknown>>,
    kind?: AskChoice['kind'],
  ): AskChoice => ({
    verb,
    ...(kind && { kind }),
    async run() {
      const answer = await ask(done(request()));
      void load(rootId);
      return isRefusal(answer) ? answer : null;
    },
  });

  async function waitingIn(rootId: string): Promise<Held[] | null> {
    const [deletions, proposals, batches] = await Promise.all([
      ask(done(localRunner.listHeldDeletions(rootId))),
      ask(done(localRunner.listProposals(rootId))),
      ask(done(localRunner.listFileBatches(rootId))),
    ]);
    if (isRefusal(deletions) && isRefusal(proposals) && isRefusal(batches)) return null;
    return [
      ...listed(deletions).map(({ batchId: id, runId, createdAt, count, paths }) => ({
        ...{ id, runId, createdAt, question: heldWords.deletions(count), about: heldWords.deletionsAbout },
        choices: [
          choice(rootId, heldWords.deleteThem, () => localRunner.confirmHeldDeletions(id), 'danger'),
          choice(rootId, heldWords.keepThem, () => localRunner.discardHeldDeletions(id)),
        ],
        read: async () => paths.join('\n'),
      })),
      ...listed(proposals).map(({ proposalId: id, runId, createdAt, path }) => ({
        ...{ id, runId, createdAt, question: heldWords.proposal(path), about: heldWords.proposalAbout },
        choices: [
          choice(rootId, heldWords.apply, () => localRunner.applyProposal(id), 'primary'),
          choice(rootId, heldWords.leave, () => localRunner.discardProposal(id)),
        ],
        async read() {
          const detail = await ask(done(localRunner.getProposal(id)));
          return isRefusal(detail) ? detail : detail.diff;
        },
      })),
      // One that has a question of its own is decided there.
      ...listed(batches)
        .filter(({ state, origin }) => state === 'pending' && origin === 'isolated_copy')
        .map(({ batchId: id, runId, createdAt, operations }) => ({
          ...{ id, runId, createdAt, question: heldWords.copy(operations), about: heldWords.copyAbout },
          choices: [
            choice(rootId, heldWords.apply, () => localRunner.confirmFileBatch(id), 'primary'),
            choice(rootId, heldWords.leave, () => localRunner.discardFileBatch(id)),
          ],
          async read() {
            const detail = await ask(done(localRunner.getFileBatch(id)));
            if (isRefusal(detail)) return detail;
            return detail.items.map(item => fileBatchOperationText(item, language())).join('\n');
          },
        })),
    ];
  }

  async function load(rootId: string): Promise<void> {
    const mine = session;
    const waiting = await waitingIn(rootId);
    if (mine !== session || !waiting) return;
    const before = held.get(rootId) ?? new Map<string, Held>();
    const now = new Map(waiting.map(one => [one.id, before.get(one.id) ?? one]));
    held.set(rootId, now);
    for (const id of before.keys()) if (!now.has(id)) asks.drop(id);
    for (const [id, { runId, createdAt, question, about, choices }] of now) {
      if (before.has(id)) continue;
      const chat = await chats.chatOf({ runId, rootId });
      if (held.get(rootId)?.has(id)) {
        asks.put({ id, chat, since: Date.parse(createdAt ?? '') || 0, question, about, choices, Fields });
      }
    }
  }

  /** Those of folders that are not bound any more go. */
  function loadAll(folders: readonly { rootId: string }[]) {
    const bound = new Set(folders.map(({ rootId }) => rootId));
    for (const [rootId, waiting] of held) {
      if (bound.has(rootId)) continue;
      held.delete(rootId);
      for (const id of waiting.keys()) asks.drop(id);
    }
    for (const rootId of bound) void load(rootId);
  }
  async function reload() {
    const mine = session;
    const folders = await ask(localRunner.listBindings());
    if (mine === session && !isRefusal(folders)) loadAll(folders);
  }

  return {
    reload,
    read: (id: string): Promise<string | Refusal> =>
      [...held.values()]
        .find(one => one.has(id))
        ?.get(id)
        ?.read() ?? Promise.resolve(''),
    start(): () => void {
      const stops = [
        localRunner.onChanges(({ rootId }) => void load(rootId)),
        localRunner.onBindings(loadAll),
        localRunner.onStatus(({ lifecycle }) => void (lifecycle === 'running' && reload())),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
    /** Somebody else is signed in, or nobody. */
    reset() {
      session++;
      held.clear();
    },
  };
}

const listed = <T>(answer: readonly T[] | Refusal): readonly T[] => (isRefusal(answer) ? [] : (answer as readonly T[]));
