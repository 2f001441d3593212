import { useCallback, useEffect, useRef, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { signInWords } from './signInWords.ts';

export const PROVIDERS = { google: 'Google', microsoft: 'Microsoft', apple: 'Apple' } as const;
export type Provider = keyof typeof PROVIDERS;

/** A bare code in place of words, as the provider sent it. */
const CODE = /^[a-z0-9_.-]+$/i;

export interface BrowserSignInProps {
  provider: Provider;
  inviteCode: string | null;
  onCancel(): void;
}

/** Opens the browser, and waits: the session's own event ends this page once somebody is signed in. */
export function BrowserSignIn({ provider, inviteCode, onCancel }: BrowserSignInProps) {
  const t = useWords(signInWords);
  const common = useWords(commonWords);
  const [step, setStep] = useState<'opening' | 'waiting'>('opening');
  const [error, setError] = useState<string | null>(null);
  const attempt = useRef(0);
  const failure = useStore(session, held => held.failure);
  const [known] = useState(failure?.count);

  const open = useCallback(async () => {
    const mine = ++attempt.current;
    setStep('opening');
    setError(null);
    const answer = await ask(api.auth.startOAuth(provider, inviteCode));
    if (mine !== attempt.current) return;
    setStep('waiting');
    if (isRefusal(answer)) setError(answer.error ?? '');
  }, [provider, inviteCode]);

  useEffect(() => {
    void open();
    return () => {
      attempt.current++;
    };
  }, [open]);
  useEffect(() => {
    if (failure && failure.count !== known) setError(failure.error);
  }, [failure, known]);

  const words = error === 'access_denied' ? t.browserCancelled : !error || CODE.test(error) ? t.browserFailed : error;
  const isWaiting = error === null;
  return (
    <section className="SignInForm">
      <header className="SignInForm-head">
        <h1>{step === 'opening' ? t.opening : isWaiting ? t.waiting : t.notYet}</h1>
        {isWaiting && <p aria-live="polite">{t.waitingAbout(PROVIDERS[provider])}</p>}
      </header>
      {isWaiting ? (
        <div className="BrowserSignIn-wait">
          <Spinner size={20} />
        </div>
      ) : (
        <Notice kind="error" code={error && error !== 'access_denied' && CODE.test(error) ? error : null}>
          {words}
        </Notice>
      )}
      <div className="BrowserSignIn-actions">
        <Button size="large" onClick={onCancel}>
          {common.cancel}
        </Button>
        <Button
          size="large"
          kind={isWaiting ? 'plain' : 'primary'}
          busy={step === 'opening'}
          onClick={() => void open()}
        >
          {t.openAgain}
        </Button>
      </div>
    </section>
  );
}
