import {
  ROUTINE_RECURRENCES,
  type Routine,
  type RoutineRecurrence,
  type RoutineSchedule,
} from '../../core-adapter/tasks/routines.ts';
import { record } from '../../shared/reading/read.ts';
import { number, oneOf, text } from '../../shared/reading/values.ts';
import { FormDialog } from '../design/FormDialog.tsx';
import { Select } from '../design/Select.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useFields } from '../page/typed/useFields.ts';
import { api } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { addRoutine } from './newRoutine.ts';
import './Routines.css';
import { routineWords } from './routineWords.ts';

const SUNDAY = Date.UTC(2026, 0, 4);
const DAY_MS = 86_400_000;

export function weekdays(language: string): string[] {
  const name = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' });
  return Array.from({ length: 7 }, (_, day) => name.format(SUNDAY + day * DAY_MS));
}

/** As a field for date and time wants it: in the time of this place. */
const localTime = (iso: string | undefined) => {
  const given = new Date(iso ?? '');
  const at = Number.isNaN(given.getTime()) ? new Date(Date.now() + DAY_MS) : given;
  return new Date(at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
};

const anyText = text(undefined, 0);
const readFields = record({
  name: anyText,
  prompt: anyText,
  recurrence: oneOf(ROUTINE_RECURRENCES),
  timeOfDay: anyText,
  weekday: number(),
  fireAt: anyText,
  cronExpression: anyText,
});

export interface RoutineDialogProps {
  /** Null for a new one. */
  routine: Routine | null;
  onClose(): void;
  onSaved(): void;
}

export function RoutineDialog({ routine, onClose, onSaved }: RoutineDialogProps) {
  const t = useWords(routineWords);
  const days = weekdays(useLanguage());
  const held = routine?.schedule;
  const { fields, change, forget } = useFields('routine', routine?.id, readFields, () => ({
    name: routine?.name ?? '',
    prompt: routine?.prompt ?? '',
    recurrence: held?.recurrence ?? 'every_day',
    timeOfDay: held?.timeOfDay ?? '09:00',
    weekday: held?.weekday ?? 1,
    fireAt: localTime(held?.fireAt),
    cronExpression: held?.cronExpression ?? '0 9 * * 1-5',
  }));
  const { name, prompt, recurrence, timeOfDay, weekday, fireAt, cronExpression } = fields;
  const saving = useAction(() => {
    const when: Partial<RoutineSchedule> = {
      every_day: { timeOfDay },
      weekly: { timeOfDay, weekday },
      once: { fireAt: new Date(fireAt).toISOString() },
      custom_cron: { cronExpression },
    }[recurrence];
    // A Core that replaces the routine loses nothing: all of it goes along.
    const { enabled = true, notify = { inApp: true } } = routine ?? {};
    // Where nobody described it, the prompt does.
    const own = routine?.description !== routine?.prompt && routine?.description;
    const draft = { name, prompt, description: own || prompt, enabled, notify, schedule: { recurrence, ...when } };
    return routine ? api.routines.update(routine.id, draft) : addRoutine(draft, api);
  });
  const time = { every_day: timeOfDay, weekly: timeOfDay, once: fireAt, custom_cron: cronExpression }[recurrence];
  const isWhole = [name, prompt, time].every(one => one.trim() !== '');
  return (
    <FormDialog
      className="RoutineDialog"
      title={routine ? t.edit : t.add}
      isWhole={isWhole}
      isBusy={saving.isBusy}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={async () => {
        if (!(await saving.run())) return;
        onSaved();
        forget();
      }}
    >
      <TextField label={t.name} value={name} maxLength={200} onValue={value => change({ name: value })} />
      <TextArea label={t.prompt} rows={4} value={prompt} onValue={value => change({ prompt: value })} />
      <Select<RoutineRecurrence>
        label={t.when}
        value={recurrence}
        options={ROUTINE_RECURRENCES.map(value => ({ value, label: t[value] }))}
        onValue={value => change({ recurrence: value })}
      />
      {recurrence === 'weekly' && (
        <Select
          label={t.day}
          value={String(weekday)}
          options={days.map((label, day) => ({ value: String(day), label }))}
          onValue={day => change({ weekday: Number(day) })}
        />
      )}
      {(recurrence === 'every_day' || recurrence === 'weekly') && (
        <TextField
          type="time"
          label={t.time}
          value={timeOfDay}
          required
          onValue={value => change({ timeOfDay: value })}
        />
      )}
      {recurrence === 'once' && (
        <TextField
          type="datetime-local"
          label={t.date}
          value={fireAt}
          required
          onValue={value => change({ fireAt: value })}
        />
      )}
      {recurrence === 'custom_cron' && (
        <TextField
          label={t.cron}
          value={cronExpression}
          required
          onValue={value => change({ cronExpression: value })}
        />
      )}
      <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
    </FormDialog>
  );
}
