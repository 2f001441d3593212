import { type ReactNode, useEffect, useState } from 'react';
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
import { api, isRefusal } from '../state/bridge.ts';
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

/** One that this application keeps. */
export function HostSwitch({ name, of, label, about, onChanged }: HostSwitchProps) {
  const t = useWords(switchWords);
  const saving = useAction((wish: boolean) => localRunner.updateSettings({ [name]: wish }));
  const [isOn, setIsOn] = useState(of[name]);
  async function save(wish: boolean) {
    setIsOn(wish);
    const saved = await saving.run(wish);
    setIsOn(saved?.[name] ?? !wish);
    if (saved) onChanged?.();
  }
  return (
    <>
      <CardRow label={label} about={about}>
        <Switch label={label} checked={isOn} onChecked={wish => void save(wish)} />
      </CardRow>
      <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
    </>
  );
}

export interface FileSwitchProps {
  label: string;
  about: string;
  /** `active` is what the Runner started with, where it says so. */
  read(): Promise<{ on: boolean; active?: boolean } | { success: false }>;
  write(on: boolean): Promise<OperationResult<{ restartRequired: boolean }>>;
  onChanged(restartRequired: boolean): void;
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
  const { on = false, active = on } = held.answer ?? {};
  const saving = useAction(async (wish: boolean) => operationAnswer(write(wish)));
  async function save(wish: boolean) {
    const saved = await saving.run(wish);
    if (saved) onChanged(saved.restartRequired);
    again();
  }
  return (
    <>
      <CardRow label={label} about={on === active ? about : sentences([about, t.notYet], { language })}>
        <Switch
          label={label}
          checked={on}
          disabled={held.answer === null || saving.isBusy}
          onChecked={wish => void save(wish)}
        />
      </CardRow>
      <Refused refusal={saving.refusal ?? held.refusal}>{t.notUsable}</Refused>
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
