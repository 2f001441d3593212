/** The rows that Core keeps for a component whose data are too many to stand in it. */
import { useEffect, useState } from 'react';
import {
  readUiComponentData,
  uiComponentRemoteDataRef,
  uiComponentRowsOf,
} from '../../../../core-adapter/ui-components/componentData.ts';
import type { UiComponentEnvelope } from '../../../../core-adapter/ui-components/envelope.ts';
import type { UiTableRow } from '../../../../core-adapter/ui-components/specs/tableSpec.ts';
import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import { api, ask, isRefusal } from '../../../state/bridge.ts';
import { useAbout } from './about.tsx';

export type RemoteRows =
  | { state: 'loading' }
  | { state: 'here'; rows: readonly UiTableRow[]; isCut: boolean }
  /** `gone`: asking again is of no use. */
  | { state: 'failed' | 'gone' };

const GONE: ReadonlySet<string> = new Set([
  'not_found',
  'expired',
  'deleted',
  'too_large',
  'not_allowed',
  'unsupported',
]);

/** Asked for once, and kept while the window lives: the data of a component never change. */
const known = new Map<string, RemoteRows>();

async function load(runId: string, componentId: string): Promise<RemoteRows> {
  const path = runRoutes.uiComponentData.pathOrNull({ runId, componentId });
  const answer = path ? await ask(api.core.localRunnerRelayRequest(path)) : null;
  if (!answer || isRefusal(answer)) return { state: answer?.status === 404 ? 'gone' : 'failed' };
  const data = readUiComponentData(answer.payload, { runId, componentId });
  if (data?.status === 'unavailable') return { state: GONE.has(data.reasonCode) ? 'gone' : 'failed' };
  const rows = data && uiComponentRowsOf(data);
  return data && rows ? { state: 'here', rows, isCut: data.truncated } : { state: 'gone' };
}

const MOST_KEPT = 20;

/** Null when the component holds its data itself. `again` asks once more after a failure. */
export function useRemoteRows(envelope: UiComponentEnvelope | null): [RemoteRows | null, again: () => void] {
  const { runId, componentId } = useAbout();
  const key = `${runId} ${componentId}`;
  const isRemote = envelope !== null && uiComponentRemoteDataRef(envelope) !== null;
  const [held, setHeld] = useState<RemoteRows>(known.get(key) ?? { state: 'loading' });
  const [tries, setTries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks anew.
  useEffect(() => {
    if (!isRemote || known.has(key)) return;
    let isHere = true;
    void load(runId, componentId).then(rows => {
      if (rows.state !== 'failed') known.set(key, rows);
      if (known.size > MOST_KEPT) known.delete(known.keys().next().value!);
      if (isHere) setHeld(rows);
    });
    return () => {
      isHere = false;
    };
  }, [isRemote, key, runId, componentId, tries]);
  const again = () => {
    setHeld({ state: 'loading' });
    setTries(tries + 1);
  };
  return [isRemote ? held : null, again];
}
