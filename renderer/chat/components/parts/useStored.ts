/** Ticks and progress: kept here at once, and with Core where the component asks for that, so that they go along. */
import { useCallback, useEffect, useRef } from 'react';
import {
  readUiComponentState,
  readUiComponentStateValue,
  type UiComponentState,
  type UiComponentStateValue,
} from '../../../../core-adapter/ui-components/componentState.ts';
import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import { nullable, type Reader, record } from '../../../../shared/reading/read.ts';
import { bool, int } from '../../../../shared/reading/values.ts';
import { api, ask, isRefusal } from '../../../state/bridge.ts';
import { type About, useAbout, useSet } from './about.tsx';

interface Held {
  value: UiComponentStateValue | null;
  /** Core's revision that it stands on. */
  revision: number;
  /** Core has not got it yet. */
  isOpen: boolean;
}
const value: Reader<UiComponentStateValue> = sent => readUiComponentStateValue(sent) ?? undefined;
const readHeld = record({ value: nullable(value), revision: int(0), isOpen: bool });
const NOTHING: Held = { value: null, revision: 0, isOpen: false };

async function write({ runId, componentId }: About, state: UiComponentStateValue): Promise<number | null> {
  const path = runRoutes.uiComponentState.pathOrNull({ runId, componentId });
  if (!path) return null;
  const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'PUT', body: { state } })); // assumed
  return isRefusal(answer) ? null : (readUiComponentState(answer.payload, { runId, componentId })?.revision ?? null);
}

/** The value, what sets it, and whether Core lacks it although it should have it. */
export function useStored(stored: UiComponentState | undefined, isKept: boolean) {
  const about = useAbout();
  const [held, setHeld] = useSet<Held>('state', readHeld, NOTHING);
  const newest = useRef(held);
  newest.current = held;
  const isWriting = useRef(false);

  const isOlder = isKept && !held.isOpen && (stored?.revision ?? 0) > held.revision;
  const current = isOlder ? stored!.state : held.value;

  /** One write at a time; what was set meanwhile follows. */
  const send = useCallback(async () => {
    if (isWriting.current) return;
    isWriting.current = true;
    for (let sent = newest.current; sent.isOpen && sent.value; sent = newest.current) {
      const revision = await write(about, sent.value);
      if (revision === null) break;
      const isSame = newest.current.value === sent.value;
      newest.current = { value: newest.current.value, revision, isOpen: !isSame };
      setHeld(newest.current);
    }
    isWriting.current = false;
  }, [about, setHeld]);

  const set = useCallback(
    (next: UiComponentStateValue) => {
      newest.current = { value: next, revision: newest.current.revision, isOpen: isKept };
      setHeld(newest.current);
      if (isKept) void send();
    },
    [isKept, send, setHeld],
  );
  // What could not be sent is sent when the component is seen again, or the network is back.
  useEffect(() => {
    const retry = () => void send();
    retry();
    addEventListener('online', retry);
    return () => removeEventListener('online', retry);
  }, [send]);
  return { current, set, isOpen: held.isOpen };
}
