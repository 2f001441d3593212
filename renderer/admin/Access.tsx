import {
  AdminBetaPolicyAnswer,
  AdminDefaultModelAnswer,
  AdminInvitesAnswer,
  AdminModelsAnswer,
} from '../../core-contracts/account/adminAnswers.ts';
import type { BetaPolicy } from '../../core-contracts/account/answers.ts';
import { object } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { Switch } from '../design/Switch.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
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

function SignUp() {
  const t = useWords(adminWords);
  const held = useAnswer(() => consoleAnswer(readBeta('policy'), AdminBetaPolicyAnswer));
  const saving = useAction(async (change: Partial<BetaPolicy>) => {
    // Somebody else may have changed the rest since this page was opened, and that has to stay.
    const now = await consoleAnswer(readBeta('policy'), AdminBetaPolicyAnswer);
    if (isRefusal(now)) return now;
    return consoleAnswer(changeBeta('policy', { ...now.policy, ...change }), AdminBetaPolicyAnswer);
  });
  return (
    <Card title={t.signUp}>
      <Answered of={held} lines={3}>
        {first => {
          const { policy } = saving.answer ?? first;
          return POLICY.map(name => (
            <CardRow key={name} label={t[name]}>
              <Switch
                label={t[name]}
                checked={policy[name]}
                disabled={saving.isBusy}
                onChecked={next => void saving.run({ [name]: next })}
              />
            </CardRow>
          ));
        }}
      </Answered>
      <Refused refusal={saving.refusal}>{t.notChanged}</Refused>
    </Card>
  );
}

function Invites() {
  const t = useWords(adminWords);
  const held = useAnswer(() => consoleAnswer(readBeta('invites'), AdminInvitesAnswer));
  const making = useAction(() => consoleAnswer(changeBeta('invites'), object));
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
        <Button size="small" busy={making.isBusy} onClick={() => void making.run().then(held.again)}>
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
  const saving = useAction(async (change: () => ReturnType<typeof showModel>) => {
    const answer = await consoleAnswer(change(), object);
    catalog.again();
    auto.again();
    return answer;
  });
  return (
    <Card title={t.models}>
      <Answered of={catalog} lines={4}>
        {({ models }) => (
          <>
            {auto.answer && (
              <CardRow label={t.defaultModel}>
                <Select
                  label={t.defaultModel}
                  value={auto.answer.defaultModelId}
                  options={models.map(({ modelId, displayLabel }) => ({ value: modelId, label: displayLabel }))}
                  disabled={saving.isBusy}
                  onValue={modelId => void saving.run(() => setDefaultModel(modelId))}
                />
              </CardRow>
            )}
            {models.map(({ modelId, displayLabel, visible }) => (
              <CardRow key={modelId} label={displayLabel}>
                <Switch
                  label={t.offered(displayLabel)}
                  checked={visible}
                  disabled={saving.isBusy}
                  onChecked={next => void saving.run(() => showModel(modelId, next))}
                />
              </CardRow>
            ))}
          </>
        )}
      </Answered>
      <Refused refusal={saving.refusal}>{t.notChanged}</Refused>
    </Card>
  );
}
