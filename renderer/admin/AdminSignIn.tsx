import { type FormEvent, useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Card } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { PasswordField } from '../design/PasswordField.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { api, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { adminWords } from './adminWords.ts';
import './AdminSignIn.css';
import { adminSignIn } from './adminCalls.ts';

const PROVIDERS = { google: 'Google', microsoft: 'Microsoft', apple: 'Apple' } as const;

export function AdminSignIn() {
  const t = useWords(adminWords);
  const known = useStore(session, ({ user }) => user?.email ?? '');
  const [email, setEmail] = useState(known);
  const [password, setPassword] = useState('');
  const signing = useAction(
    () => api.admin.authRequest('POST', '/login', { email, password }),
    // Without the answer nobody is signed in here.
    async () => false,
  );
  const opening = useAction(api.admin.startSso);
  /** How the browser came back, when it did so in vain. */
  const [failure, setFailure] = useState<Refusal | null>(null);
  useEffect(
    () =>
      api.onStepUpChanged(({ signedIn, code }) => setFailure(signedIn ? null : { success: false, code: code ?? '' })),
    [],
  );

  const signIn = async (event: FormEvent) => {
    event.preventDefault();
    if (await signing.run()) adminSignIn.set({ isSignedIn: true });
  };
  const open = (provider: keyof typeof PROVIDERS) => {
    setFailure(null);
    void opening.run(provider);
  };
  const refusal = signing.refusal ?? opening.refusal ?? failure;
  const isWrong = refusal?.code === 'admin_login_invalid' && refusal === signing.refusal;
  return (
    <Card title={t.signInTitle} about={t.signInAbout}>
      <form className="AdminSignIn" onSubmit={event => void signIn(event)}>
        <TextField label={t.email} value={email} onValue={setEmail} type="email" autoComplete="username" required />
        <PasswordField
          label={t.password}
          value={password}
          onValue={setPassword}
          autoComplete="current-password"
          required
        />
        <Refused refusal={isWrong ? { success: false } : refusal} known={isWrong && t.wrong}>
          {t.notSignedIn}
        </Refused>
        {opening.answer && !refusal && <Notice>{t.inBrowser}</Notice>}
        <div className="AdminSignIn-buttons">
          <Button kind="primary" type="submit" busy={signing.isBusy}>
            {t.signIn}
          </Button>
          <span>{t.orWith}</span>
          {(['google', 'microsoft', 'apple'] as const).map(provider => (
            <Button key={provider} onClick={() => open(provider)}>
              {PROVIDERS[provider]}
            </Button>
          ))}
        </div>
      </form>
    </Card>
  );
}
