import type { RunnerNodeSwitches } from '../../core-adapter/projects/localWorkspaceBinding.ts';
import { Section } from '../design/Card.tsx';
import { PhoneIcon, ShieldIcon } from '../design/icons.tsx';
import { OpeningRow, Row, Rows } from '../design/Rows.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { remoteWords } from './remoteWords.ts';

const { localRunner } = api;
const OTHERS = [
  'allowRemoteStatusView',
  'allowRemoteTaskStart',
  'allowRemoteFileView',
  'allowRemoteFileWrite',
  'allowRemoteDirectoryGrant',
  'allowRemotePermissionEscalation',
  'allowRemoteAttachmentParse',
] as const satisfies readonly (keyof RunnerNodeSwitches)[];

/** What may be done to this computer from elsewhere. Core keeps it, and goes by “yes” where nothing was chosen. */
export function RemoteSection() {
  const t = useWords(remoteWords);
  const held = useAnswer(() => operationAnswer(localRunner.getRemoteSettings()));
  const { shown, refusal, change } = useChanges(held, part => operationAnswer(localRunner.setRemoteSettings(part)));
  const isAllowed = (name: keyof RunnerNodeSwitches) => shown !== null && (shown[name] ?? true);
  const switchOf = (name: 'allowRemoteControl' | (typeof OTHERS)[number]) => (
    <Switch
      label={t[name]}
      checked={isAllowed(name)}
      disabled={shown === null}
      onChecked={wish => void change({ [name]: wish })}
    />
  );
  return (
    <Section title={t.title}>
      <Rows isWhole>
        <Row icon={PhoneIcon} title={t.allowRemoteControl} about={t.from}>
          {switchOf('allowRemoteControl')}
        </Row>
        {hasRunner && (
          <OpeningRow
            icon={ShieldIcon}
            title={t.others}
            about={t.othersAbout}
            end={shown && t.allowed(OTHERS.filter(isAllowed).length, OTHERS.length)}
          >
            <Rows isWhole>
              {OTHERS.map(name => (
                <Row key={name} title={t[name]} isThin>
                  {switchOf(name)}
                </Row>
              ))}
            </Rows>
          </OpeningRow>
        )}
      </Rows>
      {held.refusal && <Answered of={held}>{() => null}</Answered>}
      <Refused refusal={refusal}>{t.notSaved}</Refused>
    </Section>
  );
}
