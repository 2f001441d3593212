import { useRef, useState } from 'react';
import { type AdminUser, AdminUserAnswer } from '../../core-contracts/account/adminAnswers.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { ArrowLeftIcon } from '../design/icons.tsx';
import { Select } from '../design/Select.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { usePlanNames } from '../page/usePlanName.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { dateOf } from '../words/dates.ts';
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
  return (
    <>
      <Button className="UserPage-back" kind="quiet" size="small" icon={ArrowLeftIcon} onClick={onBack}>
        {t.allUsers}
      </Button>
      <Answered of={asked} lines={8}>
        {({ user }) => <User user={user} again={async () => (await asked.again())?.user ?? null} />}
      </Answered>
    </>
  );
}

interface UserProps {
  user: AdminUser;
  again(): Promise<AdminUser | null>;
}

type Change = Exclude<UserChange, 'plan'>;

/** Whether a change shows since; null where the account doesn't tell. */
function showsIn(now: AdminUser, before: AdminUser, change: Change, given: number): boolean | null {
  if (change === 'credits') {
    if (now.credits === null || before.credits === null) return null;
    // The account goes on using them.
    return given > 0 ? now.credits > before.credits : now.credits <= Math.max(0, before.credits + given);
  }
  if (change === 'revokeSessions') return now.sessions === null ? null : now.sessions === 0;
  return (now.status === 'disabled') === (change === 'disable');
}

function User({ user, again }: UserProps) {
  const t = useWords(adminWords);
  const language = useLanguage();
  const planName = usePlanNames();
  const [typed, setTyped] = useState('');
  const { id, email, name, role, status, createdAt, sessions, credits } = user;
  const before = useRef(user);
  const changing = useAction(
    async (change: Change, body?: { credits: number }) => {
      // The page may stand open for long, and what was used since would hide that some were given.
      before.current = (change === 'credits' && (await again())) || user;
      const answer = await consoleAnswer(changeUser(id, change, body), AdminUserAnswer);
      if (!isRefusal(answer)) await again();
      return answer;
    },
    async (change, body?) => {
      const now = await again();
      return now && showsIn(now, before.current, change, body?.credits ?? 0);
    },
  );
  const planning = useChanges({ answer: user, again }, ({ plan }) =>
    consoleAnswer(changeUser(id, 'plan', { planId: plan }), AdminUserAnswer),
  );
  const { plan } = planning.shown ?? user;
  const isDisabled = status === 'disabled';
  const who = name || email || id;
  const roleWord = role && ROLES[role];
  const facts = [
    roleWord ? t[roleWord] : role,
    createdAt && t.since(dateOf(createdAt, language)),
    sessions !== null && t.sessions(sessions),
    credits !== null && t.hasCredits(credits.toLocaleString(language)),
  ];
  const count = Number(typed);
  const isCount = typed.trim() !== '' && Number.isSafeInteger(count) && count !== 0;

  async function give() {
    if (isCount && (await changing.run('credits', { credits: count }))) setTyped(now => (now === typed ? '' : now));
  }
  async function confirmed(change: Change, message: string, detail: string, confirmLabel: string) {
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
          onValue={next => void planning.change({ plan: next })}
        />
      </CardRow>
      <CardRow label={t.credits} about={t.creditsAbout}>
        <form
          className="UserPage-credits"
          onSubmit={event => {
            event.preventDefault();
            void give();
          }}
        >
          <TextField label={t.credits} hideLabel inputMode="numeric" value={typed} onValue={setTyped} />
          <Button type="submit" busy={changing.isBusy} disabled={!isCount}>
            {t.add}
          </Button>
        </form>
      </CardRow>
      <CardRow label={t.endSessions} about={t.endSessionsAbout}>
        <Button
          busy={changing.isBusy}
          onClick={() => void confirmed('revokeSessions', t.endSessionsQuestion(who), t.endSessionsDetail, t.signOut)}
        >
          {t.signOut}…
        </Button>
      </CardRow>
      <CardRow label={isDisabled ? t.enable : t.disable} about={isDisabled ? t.enableAbout : t.disableAbout}>
        {isDisabled ? (
          <Button busy={changing.isBusy} onClick={() => void changing.run('enable')}>
            {t.enableVerb}
          </Button>
        ) : (
          <Button
            busy={changing.isBusy}
            onClick={() => void confirmed('disable', t.disableQuestion(who), t.disableAbout, t.disableVerb)}
          >
            {t.disableVerb}…
          </Button>
        )}
      </CardRow>
      <Refused refusal={changing.refusal ?? planning.refusal}>{t.notChanged}</Refused>
    </Card>
  );
}
