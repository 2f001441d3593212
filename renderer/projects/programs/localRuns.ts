/** Runs that this computer works on: those at work stand on the message field of their chat. */
import { isOpenRun, type LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { devicePauseText } from '../../../core-contracts/runner/runs/deviceRunTexts.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { isRunnerGone } from '../../../window-contract/requests/runner/runnerHost.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { OngoingWork } from '../../page/slots.ts';
import type { RunChats } from '../../runner/approvals/runChats.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { programWords } from './programWords.ts';

export interface LocalRunsOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf' | 'onLearned'>;
  now: { put(one: OngoingWork): void; drop(id: string): void };
}

export type LocalRuns = ReturnType<typeof createLocalRuns>;

const nowId = (runId: string) => `local-run:${runId}`;

export function createLocalRuns({ api: { localRunner }, chats, now }: LocalRunsOptions) {
  /** Newest first. */
  const store = createStore<{ runs: readonly LocalAgentRun[] }>({ runs: [] });
  let session = 0;
  let reading: Promise<void> | null = null;
  let isStale = false;
  let isGone = false;

  async function show(run: LocalAgentRun) {
    const chat = await chats.chatOf(run);
    const isFree = chat !== null && (await isOutsideSandbox(run));
    const isAtWork = store.get().runs.some(one => one.runId === run.runId && isOpenRun(one));
    if (chat === null || !isAtWork || isGone) return;
    now.put({
      ...{ id: nowId(run.runId), chat, view: ['output', { runId: run.runId }] },
      words:
        run.state === 'paused'
          ? devicePauseText(run.pauseReason ?? '')
          : programWords[isFree ? 'atWorkFree' : 'atWork'],
      stop: () => void ask(localRunner.cancelAgentRun(run.runId)).then(load),
    });
  }

  /** The person let this task do so. */
  async function isOutsideSandbox({ rootId, runId }: LocalAgentRun): Promise<boolean> {
    const status = rootId === null ? null : await ask(operationAnswer(localRunner.fullAccessStatus(rootId, runId)));
    return status !== null && !isRefusal(status) && status.state === 'granted';
  }

  async function read() {
    const mine = session;
    const runs = await ask(operationAnswer(localRunner.listAgentRuns()));
    if (mine !== session || isRefusal(runs)) return;
    const before = store.get().runs.filter(isOpenRun);
    store.set({ runs });
    const open = runs.filter(isOpenRun);
    for (const { runId } of before) if (!open.some(one => one.runId === runId)) now.drop(nowId(runId));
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
        localRunner.onAgent(({ kind }) => void (/^(?:agent\.run|run_unsandboxed)\./.test(kind) && load())),
        localRunner.onStatus(({ lifecycle }) => {
          isGone = isRunnerGone(lifecycle);
          if (isGone) for (const { runId } of store.get().runs.filter(isOpenRun)) now.drop(nowId(runId));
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
    /** Somebody else is signed in, or nobody. */
    reset() {
      session++;
      store.set({ runs: [] });
    },
  };
}
