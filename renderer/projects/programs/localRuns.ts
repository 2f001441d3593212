/** Runs that this computer works on: those at work stand on the message field of their chat. */
import { isOpenRun, type LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { devicePauseText } from '../../../core-contracts/runner/runs/deviceRunTexts.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { isRunnerGone } from '../../../window-contract/requests/runner/runnerHost.ts';
import type { asks } from '../../page/asks.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask, OngoingWork } from '../../page/slots.ts';
import type { RunChats } from '../../runner/approvals/runChats.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { commonWords } from '../../words/common.ts';
import { programWords } from './programWords.ts';

export interface LocalRunsOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf' | 'onLearned'>;
  now: { put(one: OngoingWork): void; drop(id: string): void };
  notices: { put(one: Ask): void; drop(id: string): void };
  /** What waits for the person. */
  asks: Pick<typeof asks, 'get' | 'subscribe'>;
}

export type LocalRuns = ReturnType<typeof createLocalRuns>;

const nowId = (runId: string) => `local-run:${runId}`;
const brokenId = (runId: string) => `local-run-broken:${runId}`;

export function createLocalRuns({ api: { localRunner }, chats, now, notices, asks }: LocalRunsOptions) {
  /** Newest first. */
  const store = createStore<{ runs: readonly LocalAgentRun[] }>({ runs: [] });
  let reading: Promise<void> | null = null;
  let isStale = false;
  let isGone = false;
  /** The chats of runs that stand on a message field, and of those that ended with the Runner. */
  const shown = new Map<string, string>();
  const broken = new Map<string, string>();

  function drop(runId: string) {
    shown.delete(runId);
    now.drop(nowId(runId));
  }

  function settle(runId: string) {
    broken.delete(runId);
    notices.drop(brokenId(runId));
  }

  /** Nobody else says it: Core only hears no more of the work. */
  function tellBroken(runId: string, chat: string) {
    broken.set(runId, chat);
    const start = async () => {
      const status = await ask(localRunner.restart());
      if (isRefusal(status)) return status;
      return isRunnerGone(status.lifecycle) ? { success: false as const } : null;
    };
    const close = async () => {
      settle(runId);
      return null;
    };
    notices.put({
      id: brokenId(runId),
      chat,
      since: Date.now(),
      isWhole: true,
      question: programWords.broken,
      about: programWords.brokenAbout,
      choices: [
        ...(isGone ? [{ verb: programWords.startRunner, kind: 'primary' as const, run: start }] : []),
        { verb: commonWords.close, run: close },
      ],
    });
  }

  async function show(run: LocalAgentRun) {
    const chat = await chats.chatOf(run);
    const isFree = chat !== null && (await isOutsideSandbox(run));
    const isAtWork = store.get().runs.some(one => one.runId === run.runId && isOpenRun(one));
    if (chat === null || !isAtWork || isGone) return;
    shown.set(run.runId, chat);
    now.put({
      id: nowId(run.runId),
      chat,
      view: ['output', { runId: run.runId }],
      words: wordsOf(run, isFree),
      stop: () => ask(localRunner.cancelAgentRun(run.runId)).then(load),
    });
  }

  function wordsOf({ runId, state, pauseReason }: LocalAgentRun, isFree: boolean) {
    if (state === 'paused') return devicePauseText(pauseReason ?? '');
    if (isAsking(runId)) return programWords.waitsForYou;
    return programWords[isFree ? 'atWorkFree' : 'atWork'];
  }
  const isAsking = (runId: string) => asks.get().list.some(one => one.runId === runId);

  /** A question was put or answered: whose it is goes on, or doesn't. */
  function followAsks(): () => void {
    let before = '';
    return asks.subscribe(() => {
      const asking = store.get().runs.filter(one => isOpenRun(one) && isAsking(one.runId));
      const now = asking.map(({ runId }) => runId).join();
      if (now === before) return;
      before = now;
      for (const run of store.get().runs) if (shown.has(run.runId)) void show(run);
    });
  }

  /** The person let this task do so. */
  async function isOutsideSandbox({ rootId, runId }: LocalAgentRun): Promise<boolean> {
    const status = rootId === null ? null : await ask(operationAnswer(localRunner.fullAccessStatus(rootId, runId)));
    return status !== null && !isRefusal(status) && status.state === 'granted';
  }

  async function read() {
    const runs = await ask(operationAnswer(localRunner.listAgentRuns()));
    if (isRefusal(runs)) return;
    const before = store.get().runs.filter(isOpenRun);
    store.set({ runs });
    const open = runs.filter(isOpenRun);
    for (const { runId } of before) if (!open.some(one => one.runId === runId)) drop(runId);
    for (const [runId, chat] of broken) {
      if (open.some(one => one.runId === runId)) settle(runId);
      else tellBroken(runId, chat);
    }
    for (const run of open) void show(run);
  }

  /** Its events come in bursts: one reading at a time, and one more for what came meanwhile. */
  function load(): Promise<void> {
    if (reading) {
      isStale = true;
      return reading;
    }
    reading = read().finally(() => {
      reading = null;
      if (isStale) void load();
    });
    isStale = false;
    return reading;
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    start(): () => void {
      const stops = [
        followAsks(),
        localRunner.onAgent(({ kind }) => void (/^(?:agent\.run|run_unsandboxed)\./.test(kind) && load())),
        localRunner.onStatus(({ lifecycle, detail }) => {
          isGone = isRunnerGone(lifecycle) && detail !== 'user_restart';
          if (isGone) {
            for (const [runId, chat] of shown) {
              drop(runId);
              tellBroken(runId, chat);
            }
          }
          if (lifecycle === 'running') void load();
        }),
        chats.onLearned(runId => {
          const run = store.get().runs.find(one => one.runId === runId);
          if (run && isOpenRun(run)) void show(run);
        }),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
