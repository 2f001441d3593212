import { useEffect, useState } from 'react';
import type { LocalRunnerStatus } from '../../../window-contract/requests/runner/runnerHost.ts';
import { type AskedAnswer, useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';

/** Follows the Local Runner for as long as the page is open. */
export function useRunnerStatus(): AskedAnswer<LocalRunnerStatus> {
  const asked = useAnswer(() => api.localRunner.getStatus());
  const [told, setTold] = useState<LocalRunnerStatus | null>(null);
  useEffect(() => api.localRunner.onStatus(setTold), []);
  return told ? { ...asked, answer: told, refusal: null } : asked;
}
