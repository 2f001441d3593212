import { type FormEvent, type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { useWords } from '../words/useWords.ts';
import type { Field, Problem } from './refusals.ts';
import { signInWords } from './signInWords.ts';

export interface SignInFormProps {
  title: string;
  about?: ReactNode;
  /** Above the fields. */
  notice?: ReactNode;
  problem: Problem | null;
  busy: boolean;
  submit: string;
  onSubmit(): void;
  children: ReactNode;
}

/** A heading, some fields and one button. What is wrong stands beside its field, which gets the focus. */
export function SignInForm(props: SignInFormProps) {
  const { title, about, notice, problem, busy, submit, onSubmit, children } = props;
  const t = useWords(signInWords);
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => {
    if (problem) form.current?.querySelector<HTMLElement>('[aria-invalid]')?.focus();
  }, [problem]);
  const onForm = (event: FormEvent) => {
    event.preventDefault();
    if (!busy) onSubmit();
  };
  return (
    <form ref={form} className="SignInForm" onSubmit={onForm} noValidate>
      <header className="SignInForm-head">
        <h1>{title}</h1>
        {about && <p>{about}</p>}
      </header>
      {notice}
      {problem && !problem.field && (
        <div className="SignInForm-problem">
          <Notice kind="error" code={problem.code}>
            {problem.said ?? (t[problem.words] as string)}
          </Notice>
        </div>
      )}
      {children}
      <Button type="submit" kind="primary" size="large" busy={busy}>
        {submit}
      </Button>
    </form>
  );
}

export function useFieldError(problem: Problem | null) {
  const t = useWords(signInWords);
  return (field: Field) => (problem?.field === field ? (t[problem.words] as string) : null);
}
