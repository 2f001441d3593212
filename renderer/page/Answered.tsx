import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '../../shared/clock.ts';
import { coreErrorCode } from '../../shared/coreErrorBody.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { isUnclear, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { connection } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { sentences } from '../words/sentences.ts';
import { settingsWords } from '../words/settings.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { saidByCore } from './saidByCore.ts';
import { type AskedAnswer, isComing } from './useAnswer.ts';
import './Answered.css';

export interface AnsweredProps<T> {
  of: AskedAnswer<T>;
  /** How much room is kept until it is there. */
  lines?: number;
  children(answer: Exclude<T, Refusal>): ReactNode;
}

/**
 * Marks the part of the page in which something is coming. A style that looks for it there by itself has the browser
 * style the whole window anew whenever the side or the pane opens.
 */
function markPart(coming: HTMLElement | null) {
  const part = coming?.closest<HTMLElement>(':is(.PlacePage-column, .ConnectorBody) > *');
  if (!part || coming?.closest('.Row-below')) return;
  const count = (change: 1 | -1) => {
    const left = Number(part.dataset['coming'] ?? 0) + change;
    if (left > 0) part.dataset['coming'] = String(left);
    else delete part.dataset['coming'];
  };
  count(1);
  return () => count(-1);
}

/** In the place of something that may come. What follows it on the page comes with it, where it stays. */
export const Coming = ({ lines = 1 }: { lines?: number }) => (
  <div className="Answered-coming" ref={markPart}>
    <Skeleton lines={lines} />
  </div>
);

/** What was asked for, or what stands in its place while it comes and when it does not. */
export function Answered<T>({ of, lines = 3, children }: AnsweredProps<T>) {
  if (isComing(of)) return <Coming lines={lines} />;
  if (of.answer === null) return <NotAnswered of={of} />;
  return (
    <>
      {children(of.answer)}
      <NotAnswered of={of} />
    </>
  );
}

/** Nobody takes what they see for news while it is read again. */
const LATE_AFTER_MS = 4_000;
function useIsLate(isComing: boolean): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (!isComing) return;
    const cancel = systemClock.after(LATE_AFTER_MS, () => setLate(true));
    return () => {
      cancel();
      setLate(false);
    };
  }, [isComing]);
  return isLate;
}

/** Why the last request brought nothing, or not yet. Below what is known, which stays where it is. */
export function NotAnswered({ of: { answer, refusal, isAsking, again } }: { of: AskedAnswer<unknown> }) {
  const t = useWords(settingsWords);
  const common = useWords(commonWords);
  const language = useLanguage();
  const isOffline = useStore(connection, held => held.offline);
  const isLate = useIsLate(isAsking && answer !== null && refusal === null);
  if (isLate) {
    return (
      <div className="Answered-refusal" data-known>
        <Notice>{t.notFreshYet}</Notice>
      </div>
    );
  }
  if (!refusal) return null;
  const retry = (
    <Button size="small" busy={isAsking} onClick={again}>
      {common.retry}
    </Button>
  );
  return (
    <div className="Answered-refusal" data-known={answer !== null || undefined}>
      <Notice kind="warning" code={codeOf(refusal)} action={retry}>
        {sentences([answer !== null ? t.notFresh : isOffline ? t.notLoadedOffline : t.notLoaded, saidByCore(refusal)], {
          language,
        })}
      </Notice>
    </div>
  );
}

export interface NothingProps {
  /** For a whole view that has nothing to show: what is the matter. */
  title?: string;
  /** In a sentence. */
  children?: ReactNode;
  /** The one thing to do. */
  action?: ReactNode;
}

/** In the place of a list, or of a view, that has nothing to show. */
export const Nothing = ({ title, children, action }: NothingProps) => (
  <div className="Answered-nothing" data-whole={title !== undefined || undefined}>
    {title && <b>{title}</b>}
    {children && <p>{children}</p>}
    {action}
  </div>
);

/** What support can make something of. */
export const codeOf = (refusal: Refusal): string | undefined =>
  refusal.code ??
  // Some requests pass Core's answer on as it is.
  coreErrorCode('payload' in refusal ? refusal.payload : null) ??
  (refusal.status ? String(refusal.status) : undefined);

const OUTDATED = /(?:^|_)(?:revision|version|generation|stale|outdated|changed)(?:_|$)|^conflict$/;

/** Whether somebody else has changed it before. Other refusals have the same status, and their own words. */
export function isOutdated(refusal: Refusal | null): boolean {
  if (refusal?.status !== 409) return false;
  const code = codeOf(refusal);
  return code === '409' || OUTDATED.test(code ?? '');
}

export interface RefusedProps {
  refusal: Refusal | null;
  /** The page's words for this very refusal; without them Core's own sentence follows what was not done. */
  known?: ReactNode;
  /** What was not done. Where nobody knows that, this is said in its place. */
  children: ReactNode;
}

/** Beside a button whose work was refused. */
export function Refused({ refusal, known, children }: RefusedProps) {
  const language = useLanguage();
  const common = useWords(commonWords);
  if (!refusal) return null;
  return (
    <Notice kind="error" code={codeOf(refusal)}>
      {(isUnclear(refusal) && common.unclear) || known || (
        <>
          {children}
          {language === 'zh' ? '' : ' '}
          {saidByCore(refusal)}
        </>
      )}
    </Notice>
  );
}
