/** What Core keeps of the runs of its agent kernel, read while somebody looks at them. */
import { useEffect } from 'react';
import {
  type AssistantRunKernelReadPlane,
  readAssistantRunKernelReadPlane,
} from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { ASSISTANT_KERNEL_ROUTE } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { sameJson } from '../../../shared/json.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';
import { isRunning, type LiveRun } from '../state/liveRun.ts';

const AGAIN_MS = 2_000;
/** After its end, for records that could not be read, or that do not know of the end yet. */
const MOST_TRIES = 6;

const records = createStore<ReadonlyMap<string, AssistantRunKernelReadPlane>>(new Map());

async function read(runId: string) {
  const answer = await ask(api.assistantRun.getKernelToolCalls(runId));
  const plane = isRefusal(answer) ? null : readAssistantRunKernelReadPlane(answer.payload);
  if (!plane) return;
  records.set(held => {
    const known = held.get(runId);
    const isOlder = known?.terminal === true && !plane.terminal;
    return isOlder || sameJson(known, plane) ? held : new Map(held).set(runId, plane);
  });
}

/** The records of a run, which change while it goes on. Null where there are none, or Core does not give them. */
export function useKernelRecords(live: LiveRun | undefined): AssistantRunKernelReadPlane | null {
  const isGiven = useStore(session, held => Boolean(held.productContextFacts?.catalog?.kernelReadRoutes));
  const { runId = '', run } = live ?? {};
  const isAsked = isGiven && run?.route === ASSISTANT_KERNEL_ROUTE;
  const goesOn = live !== undefined && isRunning(live);
  useEffect(() => {
    // They do not change any more, and come into sight again with each look back.
    if (!isAsked || records.get().get(runId)?.terminal) return;
    let timer = 0;
    let isHere = true;
    const follow = async (tries: number) => {
      await read(runId);
      const isComplete = !goesOn && (records.get().get(runId)?.terminal === true || tries >= MOST_TRIES);
      if (isHere && !isComplete) timer = Number(setTimeout(follow, AGAIN_MS * 2 ** tries, goesOn ? 0 : tries + 1));
    };
    void follow(0);
    return () => {
      isHere = false;
      clearTimeout(timer);
    };
  }, [runId, isAsked, goesOn]);
  return useHeldKernelRecords(runId);
}

/** For who shows them beside those that read them. */
export const useHeldKernelRecords = (runId: string): AssistantRunKernelReadPlane | null =>
  useStore(records, held => held.get(runId)) ?? null;
