import { useEffect, useState } from 'react';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { type AskedAnswer, useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';

/** The folders of this computer in which the assistant may work, followed for as long as the page is open. */
export function useFolders(): AskedAnswer<LocalRunnerBindingSummary[]> {
  const asked = useAnswer(() => api.localRunner.listBindings());
  const [told, setTold] = useState<LocalRunnerBindingSummary[] | null>(null);
  useEffect(() => {
    // Out of sight nobody listened: then the new answer counts.
    setTold(null);
    return api.localRunner.onBindings(setTold);
  }, []);
  return told ? { ...asked, answer: told, refusal: null } : asked;
}
