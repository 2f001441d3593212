import { useMemo } from 'react';
import { useStore } from '../state/createStore.ts';
import { vaults } from './stores.ts';

/** Another value each time that notes were read, a folder of them came or went, or `memories` is another. */
export function useNews(memories: unknown): unknown {
  const steps = useStore(vaults, held => held.steps);
  const folders = useStore(vaults, held => held.list?.length ?? 0);
  return useMemo(() => ({ steps, folders, memories }), [steps, folders, memories]);
}
