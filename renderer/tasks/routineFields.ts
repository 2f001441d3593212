/** What a person fills in for a routine, and what of it Core hears. */
import {
  ROUTINE_RECURRENCES,
  type Routine,
  type RoutineDraft,
  type RoutineSchedule,
} from '../../core-adapter/tasks/routines.ts';
import { sameJson } from '../../shared/json.ts';
import { orNull, record } from '../../shared/reading/read.ts';
import { number, oneOf, text } from '../../shared/reading/values.ts';

const DAY_MS = 86_400_000;

/** As a field for date and time wants it: in the time of this place. */
const localTime = (iso: string | undefined) => {
  const given = new Date(iso ?? '');
  const at = Number.isNaN(given.getTime()) ? new Date(Date.now() + DAY_MS) : given;
  return new Date(at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
};

const anyText = text(undefined, 0);
const own = {
  name: anyText,
  prompt: anyText,
  recurrence: oneOf(ROUTINE_RECURRENCES),
  timeOfDay: anyText,
  weekday: number(),
  fireAt: anyText,
  cronExpression: anyText,
};
export const readOwn = record(own);
export const readRoutineFields = record({
  ...own,
  /** The routine as it was when the change began. */
  before: orNull(readOwn),
  /** The id of a new one that was saved, and then written on. */
  made: orNull(anyText),
});
type Fields = NonNullable<ReturnType<typeof readOwn>>;

export function fieldsOf({
  name,
  prompt,
  schedule: held,
}: Pick<Routine, 'name' | 'prompt'> & Partial<Routine>): Fields {
  return {
    name,
    prompt,
    recurrence: held?.recurrence ?? 'every_day',
    timeOfDay: held?.timeOfDay ?? '09:00',
    weekday: held?.weekday ?? 1,
    fireAt: localTime(held?.fireAt),
    cronExpression: held?.cronExpression ?? '0 9 * * 1-5',
  };
}

const isoOf = (local: string) => {
  const at = new Date(local);
  return Number.isNaN(at.getTime()) ? '' : at.toISOString();
};

function scheduleOf({ recurrence, timeOfDay, weekday, fireAt, cronExpression }: Fields): Partial<RoutineSchedule> {
  const when: Partial<RoutineSchedule> = {
    every_day: { timeOfDay },
    weekly: { timeOfDay, weekday },
    once: { fireAt: isoOf(fireAt) },
    custom_cron: { cronExpression },
  }[recurrence];
  return { recurrence, ...when };
}

/** Only what differs: the rest may have been changed elsewhere since, such as whether it is on. */
export function draftOf(fields: Fields, before: Fields | null): RoutineDraft {
  const { name, prompt } = fields;
  const schedule = scheduleOf(fields);
  return {
    ...(name !== before?.name && { name }),
    ...(prompt !== before?.prompt && { prompt }),
    ...(!(before && sameJson(schedule, scheduleOf(before))) && { schedule }),
  };
}
