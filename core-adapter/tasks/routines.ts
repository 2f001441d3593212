/** Routines as the window shows them, and as Core takes them: the two write schedules in different words. */
import { VESKBRELL_DESKTOP_ROUTINE_TARGET } from '../../core-contracts/tasks/relayedRoutes.ts';
import { ifReads, isRecord, type JsonRecord, or, own, type Read, record } from '../../shared/reading/read.ts';
import { bool, int, object, oneOf, text } from '../../shared/reading/values.ts';

export const ROUTINE_RECURRENCES = ['every_day', 'weekly', 'once', 'custom_cron'] as const;
export type RoutineRecurrence = (typeof ROUTINE_RECURRENCES)[number];

export interface RoutineSchedule {
  recurrence: RoutineRecurrence;
  timeOfDay?: string;
  /** 0 is Sunday. */
  weekday?: number;
  fireAt?: string;
  cronExpression?: string;
  humanSummary: string;
}
export interface Routine {
  id: string;
  name: string;
  description?: string;
  prompt: string;
  schedule: RoutineSchedule;
  notify: JsonRecord;
  target: string;
  enabled: boolean;
  createdAt: string;
  lastRunAt?: string;
  nextRunAt?: string;
  lastRunStatus?: string;
}
const words = ifReads(text(undefined, 0));
const routineDraft = record({
  name: words,
  description: words,
  prompt: words,
  enabled: ifReads(bool),
  notify: ifReads(object),
  schedule: ifReads(
    record({
      recurrence: ifReads(oneOf(ROUTINE_RECURRENCES)),
      timeOfDay: words,
      weekday: ifReads(int(0, 6)),
      fireAt: words,
      cronExpression: words,
      humanSummary: words,
    }),
  ),
});
/** What the person wrote; a change names only what it changes. */
export type RoutineDraft = Read<typeof routineDraft>;
export const readRoutineDraft = or(routineDraft, {} as RoutineDraft);

/** The first of the keys with a text or a number. */
export function readObjectString(value: unknown, ...keys: string[]): string {
  if (!isRecord(value)) return '';
  for (const key of keys) {
    const found = own(value, key);
    if (typeof found === 'string' && found.trim() !== '') return found.trim();
    if (typeof found === 'number' && Number.isFinite(found)) return String(found);
  }
  return '';
}

export function isoFromCoreRoutineTime(value: unknown): string | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  const date = new Date(typeof value === 'number' ? value : String(value));
  return Number.isNaN(date.getTime()) ? String(value) : date.toISOString();
}
const firstTime = (record: JsonRecord, ...keys: string[]) =>
  isoFromCoreRoutineTime(keys.map(key => own(record, key)).find(Boolean));

const RECURRENCES: Readonly<Record<string, RoutineRecurrence>> = {
  daily: 'every_day',
  cron: 'custom_cron',
  weekly: 'weekly',
  once: 'once',
  custom_cron: 'custom_cron',
};
const CORE_RECURRENCES: Readonly<Record<string, string>> = { '': 'daily', every_day: 'daily', custom_cron: 'cron' };

/** Only what has a value. */
const given = <T extends object>(fields: T) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== '')) as {
    [Key in keyof T]?: Exclude<T[Key], undefined>;
  };

export function normalizeDesktopRoutineSchedule(schedule: unknown): RoutineSchedule {
  const text = (...keys: string[]) => readObjectString(schedule, ...keys);
  const named = text('recurrence');
  const recurrence = Object.hasOwn(RECURRENCES, named) ? RECURRENCES[named]! : 'every_day';
  const from = isRecord(schedule) ? schedule : {};
  const weekday = [own(from, 'weekday'), own(from, 'dayOfWeek')].find(day => day !== undefined && day !== null);
  return {
    recurrence,
    ...given({
      timeOfDay: text('timeOfDay', 'time_of_day', 'at'),
      weekday: typeof weekday === 'number' ? weekday : undefined,
      fireAt: text('fireAt', 'fire_at'),
      cronExpression: text('cronExpression', 'cron_expression', 'cron'),
    }),
    humanSummary: text('humanSummary', 'human_summary', 'at') || recurrence,
  };
}

export function routineScheduleForCore(schedule: unknown) {
  const text = (...keys: string[]) => readObjectString(schedule, ...keys);
  const named = text('recurrence');
  const recurrence = Object.hasOwn(CORE_RECURRENCES, named) ? CORE_RECURRENCES[named]! : named;
  const weekday = isRecord(schedule) ? own(schedule, 'weekday') : undefined;
  return {
    recurrence,
    ...given({
      at: text('timeOfDay', 'time_of_day'),
      dayOfWeek: typeof weekday === 'number' ? weekday : undefined,
      fireAt: text('fireAt', 'fire_at'),
      cron: text('cronExpression', 'cron_expression'),
    }),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'Australia/Melbourne',
    humanSummary: text('humanSummary', 'human_summary') || recurrence,
    missedRunPolicy: 'catch_up_once',
  };
}

/** Null for what has no id. */
export function normalizeDesktopRoutineRecord(value: unknown, now: () => number = Date.now): Routine | null {
  const id = readObjectString(value, 'id');
  if (!isRecord(value) || id === '') return null;
  const metadata = own(value, 'metadata');
  const notify = own(value, 'notify');
  const enabled = own(value, 'enabled');
  return {
    id,
    name: readObjectString(value, 'name') || 'Untitled routine',
    ...given({ description: readObjectString(value, 'description') || readObjectString(metadata, 'description') }),
    prompt: readObjectString(value, 'prompt') || readObjectString(metadata, 'prompt'),
    schedule: normalizeDesktopRoutineSchedule(own(value, 'schedule')),
    notify: isRecord(notify) && 'inApp' in notify ? notify : { inApp: true },
    target: readObjectString(value, 'target') || VESKBRELL_DESKTOP_ROUTINE_TARGET,
    enabled: enabled === undefined || enabled === null ? own(value, 'state') === 'active' : Boolean(enabled),
    createdAt: firstTime(value, 'createdAt', 'created_at') ?? new Date(now()).toISOString(),
    ...given({
      lastRunAt: firstTime(value, 'lastRunAtIso', 'last_run_at', 'lastRunAt'),
      nextRunAt: firstTime(value, 'nextRunAt', 'next_run_at', 'nextDueAt'),
      lastRunStatus: readObjectString(value, 'lastRunStatus', 'last_run_status'),
    }),
  };
}

const isGiven = (input: JsonRecord, key: string) => own(input, key) !== undefined && own(input, key) !== null;

function scheduleFields(schedule: unknown) {
  const forCore = routineScheduleForCore(schedule);
  const { fireAt: _, ...beside } = forCore as typeof forCore & { fireAt?: string };
  const metadata = {
    product: 'veskbrell',
    productForm: VESKBRELL_DESKTOP_ROUTINE_TARGET,
    source: 'veskbrell.desktop.routines',
    schedule: schedule ?? {},
  };
  return { schedule: forCore, ...beside, metadata };
}
const stateFields = (enabled: unknown) => {
  const isOn = enabled === undefined || enabled === null || Boolean(enabled);
  return { state: isOn ? 'active' : 'paused', enabled: isOn };
};
const OURS = { target: VESKBRELL_DESKTOP_ROUTINE_TARGET, tags: ['veskbrell', 'desktop'] };

export function desktopRoutineMutationBody(draft: unknown): JsonRecord {
  const input = isRecord(draft) ? draft : {};
  const [description, prompt] = [own(input, 'description'), own(input, 'prompt')];
  return {
    name: own(input, 'name') || 'Untitled routine',
    ...given({ description: description || prompt }),
    prompt: prompt || description || '',
    ...scheduleFields(own(input, 'schedule')),
    ...stateFields(own(input, 'enabled')),
    ...OURS,
    notify: own(input, 'notify') ?? { inApp: true },
  };
}

/** Only what the change names: a new name leaves the words, the time and a pause as they are. */
export function desktopRoutinePatchBody(patch: unknown): JsonRecord {
  const input = isRecord(patch) ? patch : {};
  return {
    ...Object.fromEntries(
      ['name', 'description', 'prompt', 'notify'].filter(key => isGiven(input, key)).map(key => [key, input[key]]),
    ),
    ...(isGiven(input, 'schedule') && scheduleFields(input['schedule'])),
    ...(isGiven(input, 'enabled') && stateFields(input['enabled'])),
    ...OURS,
  };
}
