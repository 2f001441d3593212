import { ROUTINE_RECURRENCES, type Routine, type RoutineRecurrence } from '../../core-adapter/tasks/routines.ts';
import { FormDialog } from '../design/FormDialog.tsx';
import { SelectField } from '../design/Select.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useFields } from '../page/typed/useFields.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { addRoutine } from './newRoutine.ts';
import './Routines.css';
import { draftOf, fieldsOf, readOwn, readRoutineFields } from './routineFields.ts';
import { routineWords } from './routineWords.ts';

const SUNDAY = Date.UTC(2026, 0, 4);
const DAY_MS = 86_400_000;

export function weekdays(language: string): string[] {
  const name = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' });
  return Array.from({ length: 7 }, (_, day) => name.format(SUNDAY + day * DAY_MS));
}

export interface RoutineDialogProps {
  /** Null for a new one. */
  routine: Routine | null;
  onClose(): void;
  /** The dialog stays for what was typed since. */
  onSaved(): void;
}

export function RoutineDialog({ routine, onClose, onSaved }: RoutineDialogProps) {
  const t = useWords(routineWords);
  const days = weekdays(useLanguage());
  const { fields, change, forget, send, saved } = useFields('routine', routine?.id, readRoutineFields, () => {
    const now = fieldsOf(routine ?? { name: '', prompt: '' });
    return { ...now, before: routine && now, made: null };
  });
  const { name, prompt, recurrence, timeOfDay, weekday, fireAt, cronExpression } = fields;
  const id = routine?.id ?? fields.made;
  const saving = useAction(
    (sent: typeof fields) => {
      const draft = draftOf(sent, sent.before);
      if (id === null) return addRoutine(draft, api);
      // Where nobody described it, the prompt does.
      const isDescribed = routine?.description && routine.description !== routine.prompt;
      return api.routines.update(id, {
        ...draft,
        ...(draft.prompt && !isDescribed && { description: draft.prompt }),
      });
    },
    async sent => {
      // What became of a new one is told already.
      if (id === null) return undefined;
      const listed = await ask(api.routines.list());
      const now = isRefusal(listed) ? null : listed.routines.find(one => one.id === id);
      if (!now) return null;
      const missing = draftOf(sent, fieldsOf(now));
      const isDone = Object.keys(draftOf(sent, sent.before)).every(name => !(name in missing));
      return isDone && { success: true as const, routine: now };
    },
  );
  const time = { every_day: timeOfDay, weekly: timeOfDay, once: fireAt, custom_cron: cronExpression }[recurrence];
  const isWhole = [name, prompt, time].every(one => one.trim() !== '');
  return (
    <FormDialog
      className="RoutineDialog"
      title={id === null ? t.add : t.edit}
      isWhole={isWhole}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={async () => {
        const done = await send(name, () => saving.run(fields));
        if (!done) return;
        onSaved();
        // What was typed since is a change of what is saved now.
        if (saved(fields, { made: done.routine?.id ?? null, before: readOwn(fields) ?? null })) onClose();
      }}
    >
      <TextField label={t.name} value={name} maxLength={200} onValue={value => change({ name: value })} />
      <TextArea label={t.prompt} rows={4} value={prompt} onValue={value => change({ prompt: value })} />
      <SelectField<RoutineRecurrence>
        label={t.when}
        value={recurrence}
        options={ROUTINE_RECURRENCES.map(value => ({ value, label: t[value] }))}
        onValue={value => change({ recurrence: value })}
      />
      {recurrence === 'weekly' && (
        <SelectField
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
