import { useEffect, useState } from 'react';
import { systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { Button } from '../design/Button.tsx';
import { TextField } from '../design/TextField.tsx';
import { losesOnReload } from '../page/busy.ts';
import { useWords } from '../words/useWords.ts';
import type { Problem } from './refusals.ts';
import { SignInForm, useFieldError } from './SignInForm.tsx';
import { signInWords } from './signInWords.ts';

const DIGITS = 6;

/** While somebody waits for their mail nothing is typed here, and a new page would know of no code. */
let isAwaited = false;
losesOnReload(() => isAwaited);

/** How long nobody can have another code. */
export interface Wait {
  seconds: number;
}

/** Counts down to 0, once a second, from the beginning of each wait. */
function useCountdown(wait: Wait): number {
  const [left, setLeft] = useState(wait.seconds);
  useEffect(() => {
    const end = deadlineIn(systemClock, wait.seconds * 1_000);
    const tick = () => setLeft(Math.ceil(timeLeft(systemClock, end) / 1_000));
    tick();
    const timer = setInterval(tick, 1_000);
    return () => clearInterval(timer);
  }, [wait]);
  return left;
}

export interface EmailCodeProps {
  email: string;
  resend: Wait;
  problem: Problem | null;
  busy: boolean;
  onCode(code: string): void;
  onResend(): void;
  onBack(): void;
}

export function EmailCode({ email, resend, problem, busy, onCode, onResend, onBack }: EmailCodeProps) {
  const t = useWords(signInWords);
  const [code, setCode] = useState('');
  const left = useCountdown(resend);
  const errorOf = useFieldError(problem);
  useEffect(() => {
    isAwaited = true;
    return () => {
      isAwaited = false;
    };
  }, []);

  useEffect(() => {
    // The right one is typed or pasted in its place.
    if (problem?.field === 'emailCode') document.querySelector<HTMLInputElement>('.EmailCode-digits')?.select();
  }, [problem]);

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
