/** What the sections of an agent's page share. */
import type { VeskAreaOp } from '../../../core-adapter/knowledge/agentArea.ts';
import type { VeskSpaceOp } from '../../../core-adapter/knowledge/agentSpaces.ts';
import { api } from '../../state/bridge.ts';
import { useLanguage } from '../../words/useWords.ts';
import { agentResult } from '../parts/results.ts';

export const askAgent = (operation: VeskAreaOp | VeskSpaceOp, args: Record<string, unknown> = {}) =>
  agentResult(api.veskArea.request(operation, args));

/** Null for what is no time. */
export function useMoment() {
  const language = useLanguage();
  return (at: string | undefined): string | null => {
    const date = new Date(at ?? '');
    return Number.isNaN(date.getTime())
      ? null
      : date.toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
  };
}
