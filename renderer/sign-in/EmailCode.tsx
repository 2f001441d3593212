import { useEffect, useState } from 'react';
import { systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { Button } from '../design/Button.tsx';
import { TextField } from '../design/TextField.tsx';
import { useWords } from '../words/useWords.ts';
import type { Problem } from './refusals.ts';
import { SignInForm, useFieldError } from './SignInForm.tsx';
import { signInWords } from './signInWords.ts';

const DIGITS = 6;

/** Counts down to 0, once a second, from each new number of seconds. */
function useCountdown(seconds: number): number {
  const [left, setLeft] = useState(seconds);
  useEffect(() => {
    const end = deadlineIn(systemClock, seconds * 1_000);
    const tick = () => setLeft(Math.ceil(timeLeft(systemClock, end) / 1_000));
    tick();
    const timer = setInterval(tick, 1_000);
    return () => clearInterval(timer);
  }, [seconds]);
  return left;
}

export interface EmailCodeProps {
  email: string;
  resendAfter: number;
  problem: Problem | null;
  busy: boolean;
  onCode(code: string): void;
  onResend(): void;
  onBack(): void;
}

export function EmailCode({ email, resendAfter, problem, busy, onCode, onResend, onBack }: EmailCodeProps) {
  const t = useWords(signInWords);
  const [code, setCode] = useState('');
  const left = useCountdown(resendAfter);
  const errorOf = useFieldError(problem);

  function typed(value: string) {
    const digits = value.replace(/\D/g, '').slice(0, DIGITS);
    setCode(digits);
    if (digits.length === DIGITS && digits !== code && !busy) onCode(digits);
  }
  return (
    <>
      <SignInForm
        title={t.checkMail}
        about={t.codeSent(email)}
        problem={problem}
        busy={busy}
        submit={t.create}
        onSubmit={() => onCode(code)}
      >
        <TextField
          label={t.code}
          value={code}
          onValue={typed}
          error={errorOf('emailCode')}
          className="EmailCode-digits"
          inputMode="numeric"
          autoComplete="one-time-code"
          autoFocus
        />
      </SignInForm>
      <div className="EmailCode-others">
        <Button kind="quiet" size="small" onClick={onBack}>
          {t.otherEmail}
        </Button>
        {left > 0 ? (
          <span className="SignInPage-words">{t.sendAgainIn(left)}</span>
        ) : (
          <Button kind="quiet" size="small" onClick={onResend}>
            {t.sendAgain}
          </Button>
        )}
      </div>
    </>
  );
}
