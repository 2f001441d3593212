/** At the end of what goes on: how far it is, else for how long it has been at work, or when it ended. */
import { usePassingTime } from '../page/usePassingTime.ts';
import { clockOrDay } from '../words/dates.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import './HowFar.css';
import { tasksWords } from './tasksWords.ts';

/** More than that are told in figures alone. */
const MOST_DRAWN = 12;

export interface StepsProps {
  /** The one under way, or with `isDone` the last one that is done. */
  at: number;
  of: number;
  isDone?: boolean;
}

export function Steps({ at, of, isDone = false }: StepsProps) {
  const t = useWords(tasksWords);
  const done = isDone ? at : at - 1;
  return (
    <>
      {of <= MOST_DRAWN && (
        <span className="Steps" aria-hidden="true">
          {Array.from({ length: of }, (_, step) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: steps stay where they are.
            <i key={step} data-is={step < done ? 'done' : step === done ? 'now' : undefined} />
          ))}
        </span>
      )}
      {t.atOf(at, of)}
    </>
  );
}

const MINUTE_MS = 60_000;
const HOUR_MS = 3_600_000;

export function Since({ at }: { at: string | null | undefined }) {
  const t = useWords(tasksWords);
  return usePassingTime(() => {
    const ms = Date.now() - Date.parse(at ?? '');
    if (Number.isNaN(ms)) return '';
    return ms < HOUR_MS ? t.minutes(Math.max(1, Math.floor(ms / MINUTE_MS))) : t.hours(Math.floor(ms / HOUR_MS));
  });
}

export function EndedAt({ at }: { at: string }) {
  const language = useLanguage();
  return usePassingTime(() => clockOrDay(at, language));
}
