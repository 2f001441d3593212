import { useState } from 'react';
import { AdminUserAnswer } from '../../core-contracts/account/adminAnswers.ts';
import { dateOf } from '../account/dates.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { ArrowLeftIcon } from '../design/icons.tsx';
import { Select } from '../design/Select.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { usePlanNames } from '../page/usePlanName.ts';
import { api } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { changeUser, consoleAnswer, readUser, type UserChange } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';
import './UserPage.css';

/** Other roles go by the service's own names. */
const ROLES: Readonly<Record<string, 'isUser' | 'isAdmin'>> = { user: 'isUser', admin: 'isAdmin' };
const PLANS = ['free', 'personal', 'pro', 'power'];

/** One account, and what an administrator may do about it. */
export function UserPage({ userId, onBack }: { userId: string; onBack(): void }) {
  const t = useWords(adminWords);
  const asked = useAnswer(() => consoleAnswer(readUser(userId), AdminUserAnswer), userId);
  const changing = useAction((change: UserChange, body?: object) =>
    consoleAnswer(changeUser(userId, change, body), AdminUserAnswer),
  );
  return (
    <>
      <Button className="UserPage-back" kind="quiet" size="small" icon={ArrowLeftIcon} onClick={onBack}>
        {t.allUsers}
      </Button>
      <Answered of={asked} lines={8}>
        {first => <User user={(changing.answer ?? first).user} changing={changing} />}
      </Answered>
    </>
  );
}

type Changing = ReturnType<typeof useAction<[change: UserChange, body?: object], unknown>>;

interface UserProps {
  user: NonNullable<ReturnType<typeof AdminUserAnswer>>['user'];
  changing: Changing;
}

function User({ user, changing }: UserProps) {
  const t = useWords(adminWords);
  const language = useLanguage();
  const planName = usePlanNames();
  const [credits, setCredits] = useState('');
  const { email, name, plan, role, status, createdAt, sessions } = user;
  const isDisabled = status === 'disabled';
  const who = name || email;
  const roleWord = role && ROLES[role];
  const facts = [
    roleWord ? t[roleWord] : role,
    createdAt && t.since(dateOf(createdAt, language)),
    sessions !== null && t.sessions(sessions),
  ];
  const count = Number(credits);
  const isCount = credits.trim() !== '' && Number.isSafeInteger(count) && count !== 0;

  async function confirmed(change: UserChange, message: string, detail: string, confirmLabel: string) {
    if (await api.dialog.confirmChoice({ message, detail, confirmLabel, destructive: true }))
      await changing.run(change);
  }
  return (
    <Card title={who} about={[name && email, ...facts].filter(Boolean).join(' · ')}>
      <CardRow label={t.plan} about={t.planAbout}>
        <Select
          label={t.plan}
          value={plan ?? ''}
          options={[...new Set([...PLANS, plan ?? ''])].map(value => ({ value, label: planName(value) || '–' }))}
          disabled={changing.isBusy}
          onValue={planId => void changing.run('plan', { planId })}
        />
      </CardRow>
      <CardRow label={t.credits} about={t.creditsAbout}>
        <form
          className="UserPage-credits"
          onSubmit={async event => {
            event.preventDefault();
            if (isCount && (await changing.run('credits', { credits: count }))) setCredits('');
          }}
        >
          <TextField label={t.credits} hideLabel inputMode="numeric" value={credits} onValue={setCredits} />
          <Button type="submit" disabled={!isCount}>
            {t.add}
          </Button>
        </form>
      </CardRow>
      <CardRow label={t.endSessions} about={t.endSessionsAbout}>
        <Button
          onClick={() => void confirmed('revokeSessions', t.endSessionsQuestion(who), t.endSessionsDetail, t.signOut)}
        >
          {t.signOut}…
        </Button>
      </CardRow>
      <CardRow label={isDisabled ? t.enable : t.disable} about={isDisabled ? t.enableAbout : t.disableAbout}>
        {isDisabled ? (
          <Button onClick={() => void changing.run('enable')}>{t.enableVerb}</Button>
        ) : (
          <Button onClick={() => void confirmed('disable', t.disableQuestion(who), t.disableAbout, t.disableVerb)}>
            {t.disableVerb}…
          </Button>
        )}
      </CardRow>
      <Refused refusal={changing.refusal}>{t.notChanged}</Refused>
    </Card>
  );
}
