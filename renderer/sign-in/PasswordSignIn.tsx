import { type ReactNode, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { PasswordField } from '../design/PasswordField.tsx';
import { TextField } from '../design/TextField.tsx';
import { isRefusal } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { Providers } from './Providers.tsx';
import { explainRefusal, type Problem, problem as problemOf } from './refusals.ts';
import { SignInForm, useFieldError } from './SignInForm.tsx';
import type { TypedSignIn } from './SignInPage.tsx';
import { signInWords } from './signInWords.ts';

export function PasswordSignIn({ email, setEmail, show, ended }: TypedSignIn & { ended: ReactNode }) {
  const t = useWords(signInWords);
  const [password, setPassword] = useState('');
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Problem | null>(null);
  const errorOf = useFieldError(problem);

  async function signIn() {
    if (!email.trim()) return setProblem(problemOf('needUsername', 'email'));
    if (!password) return setProblem(problemOf('needPassword', 'password'));
    setBusy(true);
    setProblem(null);
    const answer = await session.signIn(email.trim(), password);
    setBusy(false);
    if (isRefusal(answer)) setProblem(explainRefusal(answer));
  }

  return (
    <>
      <SignInForm
        title={t.title}
        about={t.about}
        notice={ended}
        problem={problem}
        busy={busy}
        submit={t.signIn}
        onSubmit={() => void signIn()}
      >
        <TextField
          label={t.username}
          value={email}
          onValue={setEmail}
          error={errorOf('email')}
          autoComplete="username"
          autoCapitalize="off"
          spellCheck={false}
          autoFocus={!email}
        />
        <PasswordField
          label={t.password}
          value={password}
          onValue={setPassword}
          error={errorOf('password')}
          autoComplete="current-password"
          autoFocus={!!email}
        />
      </SignInForm>
      <Providers onChosen={provider => show({ name: 'browser', provider, inviteCode: null, back: 'signIn' })} />
      <p className="SignInPage-other">
        {t.noAccount}{' '}
        <Button kind="quiet" size="small" onClick={() => show({ name: 'register' })}>
          {t.createAccount}
        </Button>
      </p>
    </>
  );
}
