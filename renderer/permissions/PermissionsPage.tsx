import { useEffect } from 'react';
import { SYSTEM_PERMISSIONS, type SystemPermission } from '../../window-contract/requests/permissions.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { canUseApps } from '../desktop-control/grant.ts';
import { TryComputer } from '../desktop-control/TryComputer.tsx';
import { UseComputerCard } from '../desktop-control/UseComputerCard.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { isGone, part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { sentences } from '../words/sentences.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { AppAccessCard } from './AppAccessCard.tsx';
import { autoSettings, browserModel, saveAutoSettings, saveBrowserModel } from './permissionAuto.ts';
import { modesBeside } from './permissionMode.ts';
import { permissionWords } from './permissionWords.ts';

export function PermissionsPage() {
  return (
    <>
      <UseComputerCard />
      <SystemCard />
      <DecidingCard />
      <AppAccessCard />
      <RememberedCard />
      <TryComputer />
    </>
  );
}

/** What the system can be asked for, rather than only told in its settings. */
const CAN_ASK: readonly string[] = ['not-determined', 'manual-check-required'];

function SystemCard() {
  const t = useWords(permissionWords);
  const language = useLanguage();
  const snapshot = useAnswer(() => api.permissions.snapshot());
  const opening = useAction((name: SystemPermission) => api.permissions.openSettings(name));
  const asking = useAction((name: SystemPermission) => api.permissions.request(name));
  const { again } = snapshot;
  // Who comes back from the system's settings sees what is so now.
  useEffect(() => {
    addEventListener('focus', again);
    return () => removeEventListener('focus', again);
  }, [again]);
  async function allow(name: SystemPermission) {
    await asking.run(name);
    again();
  }
  return (
    <Card title={t.system} about={t.systemAbout}>
      <Answered of={snapshot} lines={4}>
        {held =>
          SYSTEM_PERMISSIONS.map(name => {
            const { state, canOpenSettings } = held[name];
            if (name === 'camera' || state === 'not-applicable') return null;
            // It is for clicks and typing.
            if (name === 'accessibility' && !canUseApps) return null;
            return (
              <CardRow key={name} label={t[name]} about={sentences([t[`${name}About`], t[state]], { language })}>
                {CAN_ASK.includes(state) && (
                  <Button busy={asking.isBusy} onClick={() => void allow(name)}>
                    {t.allow}
                  </Button>
                )}
                {canOpenSettings && !CAN_ASK.includes(state) && (
                  <Button kind={state === 'granted' ? 'quiet' : 'plain'} onClick={() => void opening.run(name)}>
                    {t.openSettings}
                  </Button>
                )}
              </CardRow>
            );
          })
        }
      </Answered>
      <Refused refusal={opening.refusal}>{t.notDone}</Refused>
    </Card>
  );
}

function DecidingCard() {
  const t = useWords(permissionWords);
  const settings = useAnswer(autoSettings);
  const browser = useAnswer(browserModel);
  const deciding = useChanges(settings, async (_, whole) => {
    const next = await whole();
    return isRefusal(next) ? next : saveAutoSettings(next);
  });
  const choosing = useChanges(browser, ({ browserDecisionModelId = null }) => saveBrowserModel(browserDecisionModelId));
  // Core has switched it off: then it is not there at all.
  if (settings.refusal?.status === 404) return null;
  return (
    <Card title={t.deciding} about={t.decidingAbout}>
      <Answered of={settings} lines={2}>
        {first => {
          const { defaultMode, judgeModelId } = deciding.shown ?? first;
          return (
            <>
              <CardRow label={t.inNewChats}>
                <Select
                  label={t.inNewChats}
                  value={defaultMode}
                  options={modesBeside(defaultMode).map(value => ({
                    value,
                    label: t[value],
                    detail: t[`${value}About`],
                  }))}
                  onValue={value => void deciding.change({ defaultMode: value })}
                />
              </CardRow>
              <ModelRow
                label={t.judge}
                modelId={judgeModelId}
                onModel={modelId => void deciding.change({ judgeModelId: modelId })}
              />
            </>
          );
        }}
      </Answered>
      {choosing.shown?.laneOn && (
        <ModelRow
          label={t.browserJudge}
          modelId={choosing.shown.browserDecisionModelId}
          offered={choosing.shown.selectableModelIds}
          onModel={modelId => void choosing.change({ browserDecisionModelId: modelId })}
        />
      )}
      <Refused refusal={deciding.refusal ?? choosing.refusal}>{t.notDone}</Refused>
    </Card>
  );
}

/** The chats to which others may send without asking. */
function RememberedCard() {
  const t = useWords(permissionWords);
  const rules = useAnswer(() => part(api.agentTasks.crossChatRules(), answer => answer.items));
  const forgetting = useAction(
    async (ruleId: string) => {
      const answer = await api.agentTasks.deleteCrossChatRule(ruleId);
      await rules.again();
      return answer;
    },
    ruleId => isGone(rules.again, one => one.ruleId === ruleId),
  );
  if (!rules.answer?.length) return null;
  return (
    <Card title={t.remembered} about={t.rememberedAbout}>
      {rules.answer.map(({ ruleId, target }) => (
        <CardRow key={ruleId} label={target.title}>
          <Button size="small" disabled={forgetting.isBusy} onClick={() => void forgetting.run(ruleId)}>
            {t.askAgain}
          </Button>
        </CardRow>
      ))}
      <Refused refusal={forgetting.refusal}>{t.notDone}</Refused>
    </Card>
  );
}

const CORE = 'core';

interface ModelRowProps {
  label: string;
  /** Null leaves it to Core. */
  modelId: string | null;
  /** Those that Core takes here; without them all. */
  offered?: readonly string[];
  onModel(modelId: string | null): void;
}

function ModelRow({ label, modelId, offered, onModel }: ModelRowProps) {
  const t = useWords(permissionWords);
  const { answer } = useAnswer(() => api.modelSelection.getOptions());
  const models = (answer?.options ?? []).filter(
    ({ hidden, modelId: id }) => !hidden && (offered?.includes(id) ?? true),
  );
  // One that is no longer offered stays until another is chosen.
  const isKnown = modelId === null || models.some(one => one.modelId === modelId);
  const options = [
    { value: CORE, label: t.chosenByCore },
    ...models.map(one => ({ value: one.modelId, label: one.displayLabel })),
    ...(isKnown ? [] : [{ value: modelId, label: modelId }]),
  ];
  return (
    <CardRow label={label}>
      <Select
        label={label}
        value={modelId ?? CORE}
        options={options}
        onValue={value => onModel(value === CORE ? null : value)}
      />
    </CardRow>
  );
}
