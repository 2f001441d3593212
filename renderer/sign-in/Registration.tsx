import { useState } from 'react';
import type { BetaPolicy } from '../../core-contracts/account/answers.ts';
import { PASSWORD_MIN } from '../../core-contracts/account/refusals.ts';
import { Button } from '../design/Button.tsx';
import { PasswordField } from '../design/PasswordField.tsx';
import { TextField } from '../design/TextField.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { EmailCode, type Wait } from './EmailCode.tsx';
import { Providers } from './Providers.tsx';
import { explainRefusal, type Problem, problem as problemOf } from './refusals.ts';
import { SignInForm, useFieldError } from './SignInForm.tsx';
import type { TypedSignIn } from './SignInPage.tsx';
import { signInWords } from './signInWords.ts';

/** Core may not say what it takes; its refusals then do. */
const UNKNOWN: BetaPolicy = { signupOpen: true, inviteRequired: false, emailCodeRequired: false };

/** First who it is, then, where Core asks for it, the code that it sent to the address. */
export function Registration({ email, setEmail, show }: TypedSignIn) {
  const t = useWords(signInWords);
  const told = useAnswer(() => api.auth.betaPolicy()).answer?.policy ?? UNKNOWN;
  const [needsInvite, setNeedsInvite] = useState(false);
  const policy = { ...told, inviteRequired: told.inviteRequired || needsInvite };
  const [password, setPassword] = useState('');
  const [name, setName] = useState('');
  const [inviteCode, setInviteCode] = useState('');
  const [step, setStep] = useState<'details' | 'code'>('details');
  const [resend, setResend] = useState<Wait>({ seconds: 0 });
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Problem | null>(null);
  const errorOf = useFieldError(problem);
  const address = email.trim();

  function missing(): Problem | null {
    if (!/^[^@\s]+@[^@\s]+$/.test(address)) return problemOf('needEmail', 'email');
    if (password.length < PASSWORD_MIN) return problemOf('passwordShort', 'password');
    if (policy.inviteRequired && !inviteCode.trim()) return problemOf('needInvite', 'inviteCode');
    return null;
  }

  async function sendCode(): Promise<void> {
    setBusy(true);
    const answer = await ask(api.auth.requestSignupEmailCode(address));
    setBusy(false);
    if (isRefusal(answer)) return setProblem(explainRefusal(answer));
    setResend({ seconds: answer.resendAfterSeconds ?? 60 });
    setProblem(null);
    setStep('code');
  }

  async function register(emailCode: string): Promise<void> {
    setBusy(true);
    setProblem(null);
    const answer = await session.register({ email: address, password, name: name.trim(), inviteCode, emailCode });
    setBusy(false);
    if (!isRefusal(answer)) return;
    const refused = explainRefusal(answer);
    if (refused.field === 'emailCode' && !emailCode) return sendCode();
    if (refused.field === 'inviteCode') setNeedsInvite(true);
    if (refused.field && refused.field !== 'emailCode') setStep('details');
    setProblem(refused);
  }

  function submit() {
    const wrong = missing();
    setProblem(wrong);
    if (!wrong) void (policy.emailCodeRequired ? sendCode() : register(''));
  }

  const back = (
    <p className="SignInPage-other">
      {t.haveAccount}{' '}
      <Button kind="quiet" size="small" onClick={() => show({ name: 'signIn' })}>
        {t.signIn}
      </Button>
    </p>
  );
  if (!policy.signupOpen) {
    return (
      <>
        <header className="SignInForm-head">
          <h1>{t.closed}</h1>
          <p>{t.closedAbout}</p>
        </header>
        {back}
      </>
    );
  }
  if (step === 'code') {
    return (
      <EmailCode
        email={address}
        resend={resend}
        problem={problem}
        busy={busy}
        onCode={code => void register(code)}
        onResend={() => void sendCode()}
        onBack={() => {
          setStep('details');
          setProblem(null);
        }}
      />
    );
  }
  return (
    <>
      <SignInForm
        title={t.register}
        about={t.registerAbout}
        problem={problem}
        busy={busy}
        submit={policy.emailCodeRequired ? t.continue : t.create}
        onSubmit={submit}
      >
        <TextField
          label={t.email}
          value={email}
          onValue={setEmail}
          error={errorOf('email')}
          type="email"
          autoComplete="email"
          autoFocus
          // Where it is sent to is shown next, and what comes back belongs to it.
          readOnly={busy}
        />
        <PasswordField
          label={t.password}
          value={password}
          onValue={setPassword}
          hint={t.newPasswordHint}
          error={errorOf('password')}
          autoComplete="new-password"
        />
        <TextField label={t.name} value={name} onValue={setName} autoComplete="name" />
        {policy.inviteRequired && (
          <TextField
            label={t.inviteCode}
            value={inviteCode}
            onValue={setInviteCode}
            hint={t.inviteHint}
            error={errorOf('inviteCode')}
            autoComplete="off"
            spellCheck={false}
          />
        )}
      </SignInForm>
      <Providers
        onChosen={provider =>
          show({ name: 'browser', provider, inviteCode: inviteCode.trim() || null, back: 'register' })
        }
      />
      {back}
    </>
  );
}
