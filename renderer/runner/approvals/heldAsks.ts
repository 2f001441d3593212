/** What commands did and the Runner took back, since the person should decide: many deletions, files that start programs, work in a copy. */
import {
  fileBatchOperationText,
  nativeFileBatchFactsFromDetail,
  nativeFileBatchLines,
} from '../../../core-contracts/runner/files/fileBatchWords.ts';
import type { LocalRunnerActivity } from '../../../core-contracts/runner/files/runnerActivity.ts';
import type { RecoverabilityHint } from '../../../core-contracts/runner/runs/eventChannels.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import { isGone } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask, AskChoice } from '../../page/slots.ts';
import { ask, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import type { Language } from '../../state/settings.ts';
import { type Text, textIn } from '../../words/useWords.ts';
import { abortWords, heldRefusals, heldWords } from './heldWords.ts';
import type { RunChats, RunRef } from './runChats.ts';

export interface HeldAsksOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  language(): Language;
  Fields: NonNullable<Ask['Fields']>;
  clock?: Clock;
}

/** Whatever else of a folder changes, none of these comes or goes. */
const HINTS: readonly (RecoverabilityHint | undefined)[] = ['held_deletions', 'proposals', 'file_batches'];

/** What is decided, and the list in which it stands until then. */
interface Waits<Row> {
  rootId: string;
  list(rootId: string): Promise<OperationResult<readonly Row[]>>;
  isIt(row: Row): boolean;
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

export function createHeldAsks({ api, chats, asks, language, Fields, clock = systemClock }: HeldAsksOptions) {
  const { localRunner } = api;
  /** Of each folder. */
  const held = new Map<string, Map<string, Held>>();
  /** What came of them, until the person has seen it. */
  const notes = new Map<string, string>();
  /** Of each folder: an answer that was overtaken counts no more. */
  const turns = new Map<string, number>();

  /** Says what happened instead of what the person was asked, or beside it. */
  async function tell(id: string, of: RunRef, question: Text, about: Text | null, lines: readonly string[]) {
    const chat = await chats.chatOf(of);
    notes.set(id, lines.join('\n'));
    const seen: AskChoice = {
      verb: heldWords.seen,
      async run() {
        notes.delete(id);
        asks.drop(id);
        return null;
      },
    };
    const card = { id, chat, since: clock.now(), question, ...(about && { about }), choices: [seen] };
    asks.put(lines.length > 0 ? { ...card, Fields } : card);
  }

  const choice = <Value, Row>(
    { rootId, list, isIt }: Waits<Row>,
    verb: AskChoice['verb'],
    request: () => Promise<OperationResult<Value>>,
    kind?: AskChoice['kind'],
    /** Whether it was done at all. */
    came: (value: Value) => Refusal | null = () => null,
  ): AskChoice => ({
    verb,
    ...(kind && { kind }),
    async run() {
      const answer = await settled<Value | Refusal, true>(operationAnswer(request()), () =>
        isGone(async () => {
          const now = await ask(operationAnswer(list(rootId)));
          return isRefusal(now) ? null : (now as readonly Row[]);
        }, isIt),
      );
      const isLoaded = load(rootId);
      // How much of it was done is told in the folder's changes.
      if (answer === true) return null;
      if (!isRefusal(answer)) return came(answer as Value);
      // Where it is over by now, the card can't tell why this didn't count.
      await isLoaded;
      const words = heldRefusals[answer.code ?? ''];
      return words ? { ...answer, error: textIn(words, language()) } : answer;
    },
  });
  const notApplied = (paths: readonly string[]): Refusal => ({
    success: false,
    code: 'batch_refused_conflicts',
    error: textIn(heldWords.refused(paths), language()),
  });

  const standsIn =
    <Row>(list: Waits<Row>['list'], idOf: (row: Row) => string) =>
    (rootId: string, id: string): Waits<Row> => ({ rootId, list, isIt: row => idOf(row) === id });
  const inDeletions = standsIn(localRunner.listHeldDeletions, one => one.batchId);
  const inProposals = standsIn(localRunner.listProposals, one => one.proposalId);
  const inBatches = standsIn(localRunner.listFileBatches, one => one.batchId);

  async function waitingIn(rootId: string): Promise<Held[] | null> {
    const [deletions, proposals, batches] = await Promise.all([
      ask(operationAnswer(localRunner.listHeldDeletions(rootId))),
      ask(operationAnswer(localRunner.listProposals(rootId))),
      ask(operationAnswer(localRunner.listFileBatches(rootId))),
    ]);
    if (isRefusal(deletions) && isRefusal(proposals) && isRefusal(batches)) return null;
    return [
      ...listed(deletions).map(({ batchId: id, runId, createdAt, count, paths }) => ({
        id,
        runId,
        createdAt,
        question: heldWords.deletions(count),
        about: heldWords.deletionsAbout,
        choices: [
          choice(
            inDeletions(rootId, id),
            heldWords.deleteThem,
            () => localRunner.confirmHeldDeletions(id),
            'danger',
            ({ conflicts = [] }) => {
              const kept = conflicts.map(({ path }) => path);
              if (kept.length > 0) void tell(`${id}:kept`, { runId, rootId }, heldWords.kept(kept.length), null, kept);
              return null;
            },
          ),
          choice(inDeletions(rootId, id), heldWords.keepThem, () => localRunner.discardHeldDeletions(id)),
        ],
        read: async () => paths.join('\n'),
      })),
      ...listed(proposals).map(({ proposalId: id, runId, createdAt, path }) => ({
        id,
        runId,
        createdAt,
        question: heldWords.proposal(path),
        about: heldWords.proposalAbout,
        choices: [
          choice(inProposals(rootId, id), heldWords.apply, () => localRunner.applyProposal(id), 'primary'),
          choice(inProposals(rootId, id), heldWords.leave, () => localRunner.discardProposal(id)),
        ],
        async read() {
          const detail = await ask(operationAnswer(localRunner.getProposal(id)));
          return isRefusal(detail) ? detail : detail.diff;
        },
      })),
      // The assistant's own lists have a question of the Runner's, and are decided there.
      ...listed(batches)
        .filter(({ state, origin }) => state === 'pending' && origin !== 'agent')
        .map(({ batchId: id, runId, createdAt, operations, origin, summary }) => ({
          id,
          runId,
          createdAt,
          ...(origin === 'isolated_copy'
            ? { question: heldWords.copy(operations), about: heldWords.copyAbout }
            : { question: heldWords.list(operations), about: summary ?? heldWords.copyAbout }),
          choices: [
            choice(
              inBatches(rootId, id),
              heldWords.apply,
              () => localRunner.confirmFileBatch(id),
              'primary',
              ({ refused, applied, conflicts }) => {
                const left = conflicts.map(({ path }) => path);
                if (refused !== undefined || (applied === 0 && left.length > 0)) return notApplied(left);
                if (left.length > 0)
                  void tell(`${id}:left`, { runId, rootId }, heldWords.left(left.length), null, left);
                return null;
              },
            ),
            choice(inBatches(rootId, id), heldWords.leave, () => localRunner.discardFileBatch(id)),
          ],
          async read() {
            const detail = await ask(operationAnswer(localRunner.getFileBatch(id)));
            if (isRefusal(detail)) return detail;
            const [counts] = nativeFileBatchLines(nativeFileBatchFactsFromDetail(detail), language());
            return [counts, ...detail.items.map(item => fileBatchOperationText(item, language()))].join('\n');
          },
        })),
    ];
  }

  async function load(rootId: string): Promise<void> {
    const turn = (turns.get(rootId) ?? 0) + 1;
    turns.set(rootId, turn);
    const waiting = await waitingIn(rootId);
    if (turn !== turns.get(rootId) || !waiting) return;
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
    const folders = await ask(localRunner.listBindings());
    if (!isRefusal(folders)) loadAll(folders);
  }

  /** What nobody has to decide any more, and yet has to know. */
  function take(activity: LocalRunnerActivity) {
    const { runId, rootId } = activity;
    if (activity.type === 'file_batch' && activity.event === 'expired') {
      const { batchId } = activity;
      if (![...held.values()].some(one => one.has(batchId))) return;
      void tell(`${batchId}:expired`, activity, heldWords.expired, heldWords.expiredAbout, []);
    } else if (activity.type === 'exception_restored') {
      const { batchId, restored, occupied, paths } = activity;
      // Those that are held have a card of their own.
      if (occupied === 0 && (batchId !== null || restored === 0)) return;
      const id = `restored:${batchId ?? runId ?? rootId}`;
      const about = occupied > 0 ? heldWords.occupied(occupied) : null;
      void tell(id, activity, restored > 0 ? heldWords.restored(restored) : heldWords.notRestored, about, paths);
    } else if (activity.type === 'preparing' && activity.phase === 'aborted') {
      const { commandId, reason } = activity;
      const about = reason && reason !== 'cancelled' ? abortWords[reason] : null;
      if (about) void tell(`aborted:${commandId ?? runId}`, activity, heldWords.notRun, about, []);
    }
  }

  return {
    reload,
    read(id: string): Promise<string | Refusal> {
      const waiting = [...held.values()].find(one => one.has(id))?.get(id);
      return waiting ? waiting.read() : Promise.resolve(notes.get(id) ?? '');
    },
    start(): () => void {
      const stops = [
        localRunner.onChanges(({ rootId, recoverability }) => void (HINTS.includes(recoverability) && load(rootId))),
        localRunner.onActivity(take),
        localRunner.onBindings(loadAll),
        localRunner.onStatus(({ lifecycle }) => void (lifecycle === 'running' && reload())),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}

const listed = <T>(answer: readonly T[] | Refusal): readonly T[] => (isRefusal(answer) ? [] : (answer as readonly T[]));
