import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { OperationResult } from '../../window-contract/requests/runner/operation.ts';
import type { LocalRunnerHostSettings } from '../../window-contract/requests/runner/runnerHost.ts';
import { Button } from '../design/Button.tsx';
import type { Icon } from '../design/icons.tsx';
import { Row } from '../design/Rows.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { type ReadAnswer, useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { switchWords } from './switchWords.ts';

const { localRunner } = api;

interface SwitchProps {
  icon?: Icon;
  label: string;
  about?: string;
  /** Since when the Local Runner runs; null while it doesn't. */
  startedAt?: number | null;
}

interface SwitchRowProps extends SwitchProps {
  /** Null until it was read. */
  isOn: boolean | null;
  /** It has been changed since the Local Runner read it. */
  isNotYet?: boolean;
  onChange(wish: boolean): void;
  refused: ReactNode;
}

/** Words and button of what waits for the next start take no room of their own: the row keeps its height. */
function SwitchRow({ icon, label, about, isOn, isNotYet = false, onChange, refused }: SwitchRowProps) {
  const t = useWords(switchWords);
  const restarting = useAction(() => localRunner.restart());
  return (
    <Row icon={icon} title={label} about={isNotYet ? t.notYet : about} below={refused}>
      {isNotYet && (
        <Button size="small" busy={restarting.isBusy} onClick={() => void restarting.run()}>
          {t.restartNow}
        </Button>
      )}
      <Switch label={label} checked={isOn ?? false} disabled={isOn === null} onChecked={onChange} />
    </Row>
  );
}

/** The Local Runner reads some settings only when it starts. */
function useNextStart(startedAt: number | null) {
  const [changedIn, setChangedIn] = useState<number | null>(null);
  return { isNeeded: changedIn !== null && changedIn === startedAt, need: () => setChangedIn(startedAt) };
}

export type HeldSettings = ReadAnswer<LocalRunnerHostSettings | Refusal>;
type Switches = { [Key in keyof LocalRunnerHostSettings]: LocalRunnerHostSettings[Key] extends boolean ? Key : never };

export interface HostSwitchProps extends SwitchProps {
  name: Switches[keyof Switches];
  of: HeldSettings;
}

/** One that this application keeps. The Runner is started with it where `startedAt` is given. */
export function HostSwitch({ name, of, startedAt = null, ...row }: HostSwitchProps) {
  const t = useWords(switchWords);
  const next = useNextStart(startedAt);
  const { shown, refusal, change } = useChanges(of, part => localRunner.updateSettings(part));
  async function save(wish: boolean) {
    if (await change({ [name]: wish })) next.need();
  }
  return (
    <SwitchRow
      {...row}
      isOn={shown?.[name] ?? null}
      isNotYet={next.isNeeded}
      onChange={wish => void save(wish)}
      refused={<Refused refusal={refusal}>{t.notSaved}</Refused>}
    />
  );
}

export interface FileSetting {
  on: boolean;
  /** What the Runner started with, where it says so. */
  active?: boolean;
}

export interface FileSwitchProps extends SwitchProps {
  of: ReadAnswer<FileSetting | Refusal>;
  write(on: boolean): Promise<OperationResult<{ restartRequired: boolean }>>;
}

/** One in the Runner's own settings. */
export function FileSwitch({ of, write, startedAt = null, ...row }: FileSwitchProps) {
  const t = useWords(switchWords);
  const next = useNextStart(startedAt);
  const restartRequired = useRef<boolean>(undefined);
  const { shown, refusal, change } = useChanges<FileSetting>(of, async part => {
    const saved = await operationAnswer(write(part.on === true));
    restartRequired.current = isRefusal(saved) ? undefined : saved.restartRequired;
    return saved;
  });
  const { on = false, active = on } = shown ?? {};
  async function save(wish: boolean) {
    if ((await change({ on: wish })) && restartRequired.current !== false) next.need();
  }
  return (
    <SwitchRow
      {...row}
      isOn={shown && on}
      isNotYet={next.isNeeded || on !== active}
      onChange={wish => void save(wish)}
      refused={<Refused refusal={refusal ?? of.refusal}>{t.notUsable}</Refused>}
    />
  );
}

/** What a `FileSwitch` shows, read again once the Runner has started with it. */
export function useFileSetting<Value>(
  request: () => Promise<OperationResult<Value>>,
  read: (value: Value) => FileSetting,
  startedAt: number | null,
): ReadAnswer<FileSetting | Refusal> {
  const held = useAnswer(async () => {
    const answer = await operationAnswer(request());
    return isRefusal(answer) ? answer : read(answer as Value);
  });
  const { again } = held;
  useEffect(() => {
    if (startedAt !== null) void again();
  }, [startedAt, again]);
  return held;
}
