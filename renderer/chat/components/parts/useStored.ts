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
import { type ComponentContext, useAbout, useSetValue } from './about.tsx';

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

async function write({ runId, componentId }: ComponentContext, state: UiComponentStateValue): Promise<number | null> {
  const path = runRoutes.uiComponentState.pathOrNull({ runId, componentId });
  if (!path) return null;
  const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'PUT', body: { state } })); // assumed
  return isRefusal(answer) ? null : (readUiComponentState(answer.payload, { runId, componentId })?.revision ?? null);
}

/** What is being written now, by component: it goes on while the component is out of sight, and takes along what is set. */
const writing = new Map<string, { newest: Held }>();

const keyOf = ({ runId, componentId, inside }: ComponentContext) => `${runId} ${componentId}${inside}`;

/** One write at a time; what was set meanwhile follows. */
async function send(about: ComponentContext, first: Held, setHeld: (held: Held) => void) {
  const key = keyOf(about);
  if (writing.has(key)) return;
  const mine = { newest: first };
  writing.set(key, mine);
  for (let sent = first; sent.isOpen && sent.value; sent = mine.newest) {
    const revision = await write(about, sent.value);
    if (revision === null) break;
    mine.newest = { value: mine.newest.value, revision, isOpen: mine.newest !== sent };
    setHeld(mine.newest);
  }
  writing.delete(key);
}

/** The value, what sets it, and whether Core lacks it although it should have it. */
export function useStoredState(stored: UiComponentState | undefined, isKept: boolean) {
  const about = useAbout();
  const [held, setHeld] = useSetValue<Held>('state', readHeld, NOTHING);
  const newest = useRef(held);
  newest.current = held;

  const isOlder = isKept && !held.isOpen && (stored?.revision ?? 0) > held.revision;
  const current = isOlder ? stored!.state : held.value;

  const set = useCallback(
    (value: UiComponentStateValue) => {
      const next = { value, revision: newest.current.revision, isOpen: isKept };
      newest.current = next;
      setHeld(next);
      const running = writing.get(keyOf(about));
      if (running) running.newest = next;
      else if (isKept) void send(about, next, setHeld);
    },
    [about, isKept, setHeld],
  );
  // What could not be sent is sent when the component is seen again, or the network is back.
  useEffect(() => {
    const retry = () => void send(about, newest.current, setHeld);
    retry();
    addEventListener('online', retry);
    return () => removeEventListener('online', retry);
  }, [about, setHeld]);
  return { current, set, isOpen: held.isOpen };
}
