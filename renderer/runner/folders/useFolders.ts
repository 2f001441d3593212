import { useEffect, useState } from 'react';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { type AskedAnswer, useAnswer } from '../../page/useAnswer.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';

/** The folders of this computer in which the assistant may work, followed for as long as the page is open. */
export function useFolders(): AskedAnswer<LocalRunnerBindingSummary[]> {
  const asked = useAnswer(() => api.localRunner.listBindings());
  const [told, setTold] = useState<LocalRunnerBindingSummary[] | null>(null);
  useEffect(() => {
    // Out of sight nobody listened: then the new answer counts.
    setTold(null);
    const stop = api.localRunner.onBindings(setTold);
    // Nobody tells when a drive is unplugged, or is back: whoever comes back to the window sees it.
    const look = async () => {
      const list = await ask(api.localRunner.listBindings());
      if (!isRefusal(list)) setTold(list);
    };
    addEventListener('focus', look);
    return () => {
      removeEventListener('focus', look);
      stop();
    };
  }, []);
  return told ? { ...asked, answer: told, refusal: null } : asked;
}
