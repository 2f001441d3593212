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

const records = createStore<ReadonlyMap<string, AssistantRunKernelReadPlane>>(new Map());
session.onIdentity(() => records.set(new Map()));

async function read(runId: string) {
  const { identity } = session.get();
  const answer = await ask(api.assistantRun.getKernelToolCalls(runId));
  const plane = isRefusal(answer) ? null : readAssistantRunKernelReadPlane(answer.payload);
  if (!plane || session.get().identity !== identity) return;
  records.set(held => (sameJson(held.get(runId), plane) ? held : new Map(held).set(runId, plane)));
}

/** The records of a run, which change while it goes on. Null where there are none, or Core does not give them. */
export function useKernelRecords(live: LiveRun | undefined, isWanted: boolean): AssistantRunKernelReadPlane | null {
  const isGiven = useStore(session, held => Boolean(held.productContextFacts?.catalog?.kernelReadRoutes));
  const { runId = '', run } = live ?? {};
  const isAsked = isGiven && isWanted && run?.route === ASSISTANT_KERNEL_ROUTE;
  const goesOn = live !== undefined && isRunning(live);
  useEffect(() => {
    if (!isAsked) return;
    void read(runId);
    if (!goesOn) return;
    const timer = setInterval(() => void read(runId), AGAIN_MS);
    return () => clearInterval(timer);
  }, [runId, isAsked, goesOn]);
  return useStore(records, held => held.get(runId)) ?? null;
}
