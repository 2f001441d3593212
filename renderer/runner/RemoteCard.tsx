import type { RunnerNodeSwitches } from '../../core-adapter/projects/localWorkspaceBinding.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { remoteWords } from './remoteWords.ts';

const { localRunner } = api;
const SWITCHES = [
  'allowRemoteControl',
  'allowRemoteStatusView',
  'allowRemoteTaskStart',
  'allowRemoteFileView',
  'allowRemoteFileWrite',
  'allowRemoteDirectoryGrant',
  'allowRemotePermissionEscalation',
  'allowRemoteAttachmentParse',
] as const satisfies readonly (keyof RunnerNodeSwitches)[];

/** What may be done to this computer from elsewhere. Core keeps it, and goes by “yes” where nothing was chosen. */
export function RemoteCard() {
  const t = useWords(remoteWords);
  const held = useAnswer(() => operationAnswer(localRunner.getRemoteSettings()));
  const switches = useChanges(held, part => operationAnswer(localRunner.setRemoteSettings(part)));
  return (
    <Card title={t.title} about={t.about}>
      <Answered of={held} lines={4}>
        {first => {
          const settings = switches.shown ?? first;
          return SWITCHES.map(name => (
            <CardRow key={name} label={t[name]}>
              <Switch
                label={t[name]}
                checked={settings[name] ?? true}
                onChecked={wish => void switches.change({ [name]: wish })}
              />
            </CardRow>
          ));
        }}
      </Answered>
      <Refused refusal={switches.refusal}>{t.notSaved}</Refused>
    </Card>
  );
}
