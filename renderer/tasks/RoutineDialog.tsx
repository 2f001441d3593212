import { useState } from 'react';
import {
  ROUTINE_RECURRENCES,
  type Routine,
  type RoutineRecurrence,
  type RoutineSchedule,
} from '../../core-adapter/tasks/routines.ts';
import { FormDialog } from '../design/FormDialog.tsx';
import { Select } from '../design/Select.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { api } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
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
  const [name, setName] = useState(routine?.name ?? '');
  const [prompt, setPrompt] = useState(routine?.prompt ?? '');
  const [recurrence, setRecurrence] = useState(held?.recurrence ?? 'every_day');
  const [timeOfDay, setTime] = useState(held?.timeOfDay ?? '09:00');
  const [weekday, setWeekday] = useState(held?.weekday ?? 1);
  const [fireAt, setFireAt] = useState(localTime(held?.fireAt));
  const [cronExpression, setCron] = useState(held?.cronExpression ?? '0 9 * * 1-5');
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
    return routine ? api.routines.update(routine.id, draft) : api.routines.create(draft);
  });
  const time = { every_day: timeOfDay, weekly: timeOfDay, once: fireAt, custom_cron: cronExpression }[recurrence];
  const isWhole = [name, prompt, time].every(one => one.trim() !== '');
  return (
    <FormDialog
      className="RoutineDialog"
      title={routine ? t.edit : t.add}
      isWhole={isWhole}
      isBusy={saving.isBusy}
      onClose={onClose}
      onSend={async () => void ((await saving.run()) && onSaved())}
    >
      <TextField label={t.name} value={name} maxLength={200} onValue={setName} />
      <label className="RoutineDialog-prompt">
        {t.prompt}
        <textarea rows={4} value={prompt} onChange={event => setPrompt(event.target.value)} />
      </label>
      <Select<RoutineRecurrence>
        label={t.when}
        value={recurrence}
        options={ROUTINE_RECURRENCES.map(value => ({ value, label: t[value] }))}
        onValue={setRecurrence}
      />
      {recurrence === 'weekly' && (
        <Select
          label={t.day}
          value={String(weekday)}
          options={days.map((label, day) => ({ value: String(day), label }))}
          onValue={day => setWeekday(Number(day))}
        />
      )}
      {(recurrence === 'every_day' || recurrence === 'weekly') && (
        <TextField type="time" label={t.time} value={timeOfDay} required onValue={setTime} />
      )}
      {recurrence === 'once' && (
        <TextField type="datetime-local" label={t.date} value={fireAt} required onValue={setFireAt} />
      )}
      {recurrence === 'custom_cron' && <TextField label={t.cron} value={cronExpression} required onValue={setCron} />}
      <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
    </FormDialog>
  );
}
