import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

const PLANS = { free: 'planFree', personal: 'planPersonal', pro: 'planPro', power: 'planPower' } as const;

/** What people call the plan; one that came later has only Core's own name. */
export function usePlanNames(): (plan: string | null | undefined) => string {
  const t = useWords(frameWords);
  return plan => {
    const known = PLANS[plan as keyof typeof PLANS];
    return known ? t[known] : (plan ?? '');
  };
}

export const usePlanName = (plan: string | undefined): string => usePlanNames()(plan);
