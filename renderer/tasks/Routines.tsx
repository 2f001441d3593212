/** What VeskBrell does for the person at set times. */
import { useState } from 'react';
import type { Routine } from '../../core-adapter/tasks/routines.ts';
import type { RoutineListAnswer } from '../../window-contract/requests/routines.ts';
import { Button } from '../design/Button.tsx';
import { ClockIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { isGone, isSo, useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { type ReadAnswer, useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { useFresh } from '../page/useFresh.ts';
import { api } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { listed } from '../words/joined.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { RoutineDialog, weekdays } from './RoutineDialog.tsx';
import './Routines.css';
import { routineWords } from './routineWords.ts';

export function Routines() {
  const t = useWords(routineWords);
  const listed = useAnswer(() => api.routines.list());
  useFresh(listed);
  const [open, setOpen] = useState<Routine | 'new' | null>(null);
  const { answer, refusal, again } = listed;
  // This Core has none.
  if (!answer && refusal?.status === 404) return null;
  return (
    <section>
      <div className="TasksPage-head">
        <h2>{t.routines}</h2>
        <Button size="small" onClick={() => setOpen('new')}>
          {t.add}
        </Button>
      </div>
      <Answered of={listed} lines={2}>
        {({ routines }) =>
          routines.length === 0 ? (
            <Nothing>{t.about}</Nothing>
          ) : (
            <ul className="TasksPage-list">
              {routines.map(one => (
                <RoutineRow key={one.id} routine={one} onEdit={() => setOpen(one)} again={again} />
              ))}
            </ul>
          )
        }
      </Answered>
      {open && <RoutineDialog routine={open === 'new' ? null : open} onClose={() => setOpen(null)} onSaved={again} />}
    </section>
  );
}

/** How a run of Core ends that brought nothing. */
const NOT_DONE: ReadonlySet<string> = new Set(['failed', 'error', 'timed_out', 'cancelled']); // assumed

/** Core tells a schedule in words where it has some, and else repeats its name. */
const isInWords = ({ humanSummary, cronExpression }: Routine['schedule']) =>
  !/^\w*$/.test(humanSummary) && humanSummary !== cronExpression;

interface RowProps {
  routine: Routine;
  onEdit(): void;
  /** Reads the list anew. */
  again: ReadAnswer<RoutineListAnswer>['again'];
}

function RoutineRow({ routine, onEdit, again }: RowProps) {
  const t = useWords(routineWords);
  const common = useWords(commonWords);
  const language = useLanguage();
  const { id, name, enabled, nextRunAt, lastRunAt, lastRunStatus, schedule } = routine;
  const list = async () => (await again())?.routines ?? null;
  const now = async () => (await list())?.find(one => one.id === id) ?? null;
  const switching = useChanges({ answer: routine, again: now }, part => api.routines.update(id, part));
  const running = useAction(
    () => api.routines.runNow(id),
    // One that hasn't begun yet may still do so.
    async () => (await isSo(now, one => one.lastRunAt !== lastRunAt)) || null,
  );
  const removing = useAction(
    () => api.routines.remove(id),
    () => isGone(list, one => one.id === id),
  );
  const { recurrence, weekday, timeOfDay, cronExpression } = schedule;
  const day = recurrence === 'weekly' && weekday !== undefined ? weekdays(language)[weekday] : null;
  const shown = (at: string | undefined) => {
    const date = new Date(at ?? '');
    return Number.isNaN(date.getTime())
      ? at
      : date.toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
  };
  const [next, last] = [shown(nextRunAt), shown(lastRunAt)];
  const lastWords = NOT_DONE.has(lastRunStatus ?? '') ? t.lastNotDone : t.last;
  const when =
    recurrence === 'custom_cron' && isInWords(schedule)
      ? schedule.humanSummary
      : listed(
          [t[recurrence], day, timeOfDay ?? cronExpression].flatMap(part => part || []),
          language,
        );
  async function remove() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToDelete(name),
      confirmLabel: common.delete,
      destructive: true,
    });
    if (isSure && (await removing.run())) again();
  }
  return (
    <li aria-busy={removing.isBusy}>
      <ClockIcon />
      <div>
        <p>{name}</p>
        <small>{[when, enabled ? next && t.next(next) : t.paused].filter(Boolean).join(' · ')}</small>
        {last && <small>{lastWords(last)}</small>}
        <Refused refusal={switching.refusal ?? running.refusal ?? removing.refusal}>{t.notDone}</Refused>
      </div>
      <Button size="small" kind="quiet" busy={running.isBusy} onClick={() => void running.run().then(again)}>
        {running.answer ? t.started : t.runNow}
      </Button>
      <Switch
        label={t.isOn(name)}
        checked={(switching.shown ?? routine).enabled}
        onChecked={on => void switching.change({ enabled: on })}
      />
      <MoreMenu of={name}>
        <MenuItem onClick={onEdit}>{t.change}</MenuItem>
        <MenuItem onClick={() => void remove()}>{common.delete}</MenuItem>
      </MoreMenu>
    </li>
  );
}
