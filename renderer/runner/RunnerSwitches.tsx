import { useState } from 'react';
import type { OperationResult } from '../../window-contract/requests/operation.ts';
import type { LocalRunnerHostSettings } from '../../window-contract/requests/runnerHost.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { done } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { switchWords } from './switchWords.ts';

const { localRunner } = api;

/** What this computer lets the Runner do. */
export function RunnerSwitches() {
  const t = useWords(switchWords);
  const settings = useAnswer(() => localRunner.getSettings());
  const [needsRestart, setNeedsRestart] = useState(false);
  const restarting = useAction(async () => {
    await localRunner.restart();
    setNeedsRestart(false);
  });
  const changed = (restartRequired: boolean) => setNeedsRestart(held => held || restartRequired);
  return (
    <Card title={t.title}>
      <Answered of={settings} lines={4}>
        {held => (
          <>
            <HostSwitch name="agentDispatch" of={held} label={t.dispatch} about={t.dispatchAbout} />
            <HostSwitch name="keepAliveOnQuit" of={held} label={t.keepAlive} about={t.keepAliveAbout} />
          </>
        )}
      </Answered>
      <FileSwitch
        label={t.network}
        about={t.networkAbout}
        read={() => part(localRunner.getNetworkSettings(), ({ defaultOutbound }) => defaultOutbound)}
        write={on => localRunner.setNetworkDefaultOutbound(on)}
        onChanged={changed}
      />
      <FileSwitch
        label={t.ocr}
        about={t.ocrAbout}
        read={() => part(localRunner.getDocumentSettings(), ({ ocr }) => ocr.enabled)}
        write={on => localRunner.setDocumentOcr(on)}
        onChanged={changed}
      />
      <FileSwitch
        label={t.mcp}
        about={t.mcpAbout}
        read={() => part(localRunner.getMcpChannelSettings(), ({ localChannel }) => localChannel)}
        write={on => localRunner.setMcpLocalChannel(on)}
        onChanged={changed}
      />
      {needsRestart && (
        <Notice
          action={
            <Button size="small" busy={restarting.isBusy} onClick={() => void restarting.run()}>
              {t.restartNow}
            </Button>
          }
        >
          {t.needsRestart}
        </Notice>
      )}
    </Card>
  );
}

async function part<Value>(request: Promise<OperationResult<Value>>, read: (value: Value) => boolean) {
  const answer = await done(request);
  return isRefusal(answer) ? answer : { on: read(answer as Value) };
}

interface HostSwitchProps {
  name: 'agentDispatch' | 'keepAliveOnQuit';
  of: LocalRunnerHostSettings;
  label: string;
  about: string;
}

function HostSwitch({ name, of, label, about }: HostSwitchProps) {
  const [isOn, setIsOn] = useState(of[name]);
  async function save(wish: boolean) {
    setIsOn(wish);
    const saved = await ask(localRunner.updateSettings({ [name]: wish }));
    setIsOn(isRefusal(saved) ? !wish : saved[name]);
  }
  return (
    <CardRow label={label} about={about}>
      <Switch label={label} checked={isOn} onChecked={wish => void save(wish)} />
    </CardRow>
  );
}

interface FileSwitchProps {
  label: string;
  about: string;
  read(): Promise<{ on: boolean } | { success: false }>;
  write(on: boolean): Promise<OperationResult<{ restartRequired: boolean }>>;
  onChanged(restartRequired: boolean): void;
}

/** One that the Runner reads when it starts. */
function FileSwitch({ label, about, read, write, onChanged }: FileSwitchProps) {
  const t = useWords(switchWords);
  const held = useAnswer(read);
  const saving = useAction(async (wish: boolean) => done(write(wish)));
  async function save(wish: boolean) {
    const saved = await saving.run(wish);
    if (saved) onChanged(saved.restartRequired);
    held.again();
  }
  return (
    <>
      <CardRow label={label} about={about}>
        <Switch
          label={label}
          checked={held.answer?.on ?? false}
          disabled={held.answer === null || saving.isBusy}
          onChecked={wish => void save(wish)}
        />
      </CardRow>
      <Refused refusal={saving.refusal ?? held.refusal}>{t.notUsable}</Refused>
    </>
  );
}
