import {
  AdminBetaPolicyAnswer,
  AdminDefaultModelAnswer,
  AdminInvitesAnswer,
  type AdminModel,
  AdminModelsAnswer,
} from '../../core-contracts/account/adminAnswers.ts';
import { object } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { Switch } from '../design/Switch.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { newIn, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { isRefusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { changeBeta, consoleAnswer, readBeta, readModels, setDefaultModel, showModel } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';

/** Who may open an account, and which models they find. */
export const Access = () => (
  <>
    <SignUp />
    <Invites />
    <Models />
  </>
);

const POLICY = ['signupOpen', 'inviteRequired', 'emailCodeRequired'] as const;

const readPolicy = async () => {
  const answer = await consoleAnswer(readBeta('policy'), AdminBetaPolicyAnswer);
  return isRefusal(answer) ? answer : answer.policy;
};

function SignUp() {
  const t = useWords(adminWords);
  const held = useAnswer(readPolicy);
  const { shown, refusal, change } = useChanges(held, async (_, whole) => {
    const next = await whole();
    return isRefusal(next) ? next : consoleAnswer(changeBeta('policy', next), AdminBetaPolicyAnswer);
  });
  return (
    <Card title={t.signUp}>
      <Answered of={held} lines={3}>
        {first =>
          POLICY.map(name => (
            <CardRow key={name} label={t[name]}>
              <Switch
                label={t[name]}
                checked={(shown ?? first)[name]}
                onChecked={next => void change({ [name]: next })}
              />
            </CardRow>
          ))
        }
      </Answered>
      <Refused refusal={refusal}>{t.notChanged}</Refused>
    </Card>
  );
}

function Invites() {
  const t = useWords(adminWords);
  const held = useAnswer(() => consoleAnswer(readBeta('invites'), AdminInvitesAnswer));
  const making = useAction(
    () => consoleAnswer(changeBeta('invites'), object),
    () =>
      newIn(
        held.answer?.invites,
        async () => (await held.again())?.invites ?? null,
        // One that was used since is none that was made.
        ({ used }) => !used,
      ),
    held.again,
  );
  return (
    <Card title={t.invites}>
      <Answered of={held} lines={2}>
        {({ invites }) =>
          invites.map(({ code, used }) => (
            <CardRow key={code} label={code} about={used && t.used}>
              {!used && <CopyButton text={() => code} />}
            </CardRow>
          ))
        }
      </Answered>
      <Refused refusal={making.refusal}>{t.notChanged}</Refused>
      <div className="Card-row">
        <Button size="small" busy={making.isBusy} onClick={() => void making.run()}>
          {t.newInvite}
        </Button>
      </div>
    </Card>
  );
}

function Models() {
  const t = useWords(adminWords);
  const catalog = useAnswer(() => consoleAnswer(readModels('catalog'), AdminModelsAnswer));
  const auto = useAnswer(() => consoleAnswer(readModels('auto'), AdminDefaultModelAnswer));
  const { shown, refusal, change } = useChanges(auto, ({ defaultModelId = '' }) =>
    consoleAnswer(setDefaultModel(defaultModelId), object),
  );
  return (
    <Card title={t.models}>
      <Answered of={catalog} lines={4}>
        {({ models }) => (
          <>
            {shown && (
              <CardRow label={t.defaultModel}>
                <Select
                  label={t.defaultModel}
                  value={shown.defaultModelId}
                  options={models.map(({ modelId, displayLabel }) => ({ value: modelId, label: displayLabel }))}
                  onValue={defaultModelId => void change({ defaultModelId })}
                />
              </CardRow>
            )}
            <Refused refusal={refusal}>{t.notChanged}</Refused>
            {models.map(one => (
              <ModelRow key={one.modelId} of={one} again={async () => (await catalog.again())?.models ?? null} />
            ))}
          </>
        )}
      </Answered>
    </Card>
  );
}

function ModelRow({ of, again }: { of: AdminModel; again(): Promise<readonly AdminModel[] | null> }) {
  const t = useWords(adminWords);
  const { modelId, displayLabel } = of;
  const now = async () => (await again())?.find(one => one.modelId === modelId) ?? null;
  const { shown, refusal, change } = useChanges({ answer: of, again: now }, ({ visible = true }) =>
    consoleAnswer(showModel(modelId, visible), object),
  );
  return (
    <>
      <CardRow label={displayLabel}>
        <Switch
          label={t.offered(displayLabel)}
          checked={(shown ?? of).visible}
          onChecked={visible => void change({ visible })}
        />
      </CardRow>
      <Refused refusal={refusal}>{t.notChanged}</Refused>
    </>
  );
}
