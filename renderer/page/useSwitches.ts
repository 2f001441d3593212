import { useMemo } from 'react';
import type { ReadAnswer } from './useAnswer.ts';
import { useChanges } from './useChanges.ts';

export interface SwitchesOptions<Answer> {
  /** Each switch by what names it. */
  read(answer: Answer): Readonly<Record<string, boolean>>;
  save(name: string, isOn: boolean): Promise<unknown>;
}

/** The switches of a list that somebody else keeps, changed as `createChanges` has it. */
export function useSwitches<Answer extends object>(
  of: { answer: Answer | null; again: ReadAnswer<Answer>['again'] },
  { read, save }: SwitchesOptions<Answer>,
) {
  const { answer } = of;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is read out of an answer is in the answer.
  const held = useMemo(() => answer && read(answer), [answer]);
  const again = async () => {
    const now = await of.again();
    return now && read(now as Answer);
  };
  const { shown, refusal, change } = useChanges<Readonly<Record<string, boolean>>>({ answer: held, again }, part =>
    // One press turns one switch.
    save(...Object.entries(part).map(([name, isOn]) => [name, isOn === true] as const)[0]!),
  );
  return {
    refusal,
    isOn: (name: string): boolean => shown?.[name] ?? false,
    turn: (name: string, isOn: boolean): void => void change({ [name]: isOn }),
  };
}
