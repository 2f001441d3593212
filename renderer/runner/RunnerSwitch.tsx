import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { OperationResult } from '../../window-contract/requests/runner/operation.ts';
import type { LocalRunnerHostSettings } from '../../window-contract/requests/runner/runnerHost.ts';
import { Button } from '../design/Button.tsx';
import { CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { sentences } from '../words/sentences.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { useRunnerStatus } from './folders/useRunnerStatus.ts';
import { switchWords } from './switchWords.ts';

const { localRunner } = api;

/** What the Runner reads only when it starts: says so once something was changed, and offers to start it again. */
export function useNextStart(): {
  notice: ReactNode;
  changed(restartRequired?: boolean): void;
  /** Of the one that runs. */
  startedAt: number | null;
} {
  const t = useWords(switchWords);
  const status = useRunnerStatus().answer;
  const isUp = ['running', 'degraded'].includes(status?.lifecycle ?? '');
  const [isNeeded, setIsNeeded] = useState(false);
  const restarting = useAction(async () => {
    await localRunner.restart();
    setIsNeeded(false);
  });
  const restart = (
    <Button size="small" busy={restarting.isBusy} onClick={() => void restarting.run()}>
      {t.restartNow}
    </Button>
  );
  return {
    notice: isNeeded && <Notice action={restart}>{t.needsRestart}</Notice>,
    startedAt: status?.startedAt ?? null,
    changed: (restartRequired = isUp) => setIsNeeded(held => held || restartRequired),
  };
}

type Switches = { [Key in keyof LocalRunnerHostSettings]: LocalRunnerHostSettings[Key] extends boolean ? Key : never };

export interface HostSwitchProps {
  name: Switches[keyof Switches];
  of: LocalRunnerHostSettings;
  label: string;
  about: string;
  /** For one that the Runner is started with. */
  onChanged?(): void;
}

export async function hostSettings(): Promise<LocalRunnerHostSettings | null> {
  const settings = await ask(localRunner.getSettings());
  return isRefusal(settings) ? null : settings;
}

/** One that this application keeps. */
export function HostSwitch({ name, of, label, about, onChanged }: HostSwitchProps) {
  const t = useWords(switchWords);
  const { shown, refusal, change } = useChanges({ answer: of, again: hostSettings }, part =>
    localRunner.updateSettings(part),
  );
  async function save(wish: boolean) {
    if (await change({ [name]: wish })) onChanged?.();
  }
  return (
    <>
      <CardRow label={label} about={about}>
        <Switch label={label} checked={(shown ?? of)[name]} onChecked={wish => void save(wish)} />
      </CardRow>
      <Refused refusal={refusal}>{t.notSaved}</Refused>
    </>
  );
}

interface Setting {
  on: boolean;
  active?: boolean;
}

export interface FileSwitchProps {
  label: string;
  about: string;
  /** `active` is what the Runner started with, where it says so. */
  read(): Promise<Setting | { success: false }>;
  write(on: boolean): Promise<OperationResult<{ restartRequired: boolean }>>;
  onChanged(restartRequired?: boolean): void;
  startedAt?: number | null;
}

/** One in the Runner's own settings. */
export function FileSwitch({ label, about, read, write, onChanged, startedAt = null }: FileSwitchProps) {
  const t = useWords(switchWords);
  const language = useLanguage();
  const held = useAnswer(read);
  const { again } = held;
  useEffect(() => {
    if (startedAt !== null) again();
  }, [startedAt, again]);
  const restartRequired = useRef<boolean>(undefined);
  const { shown, refusal, change } = useChanges<Setting>(held, async part => {
    const saved = await operationAnswer(write(part.on === true));
    restartRequired.current = isRefusal(saved) ? undefined : saved.restartRequired;
    return saved;
  });
  const { on = false, active = on } = shown ?? {};
  async function save(wish: boolean) {
    if (await change({ on: wish })) onChanged(restartRequired.current);
  }
  return (
    <>
      <CardRow label={label} about={on === active ? about : sentences([about, t.notYet], { language })}>
        <Switch label={label} checked={on} disabled={held.answer === null} onChecked={wish => void save(wish)} />
      </CardRow>
      <Refused refusal={refusal ?? held.refusal}>{t.notUsable}</Refused>
    </>
  );
}

/** Of an answer, what a `FileSwitch` shows. */
export async function isOnIn<Value>(
  request: Promise<OperationResult<Value>>,
  read: (value: Value) => { on: boolean; active?: boolean },
) {
  const answer = await operationAnswer(request);
  return isRefusal(answer) ? answer : read(answer as Value);
}
