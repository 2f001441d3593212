/** What VeskBrell does for the person at set times. */
import { useState } from 'react';
import type { Routine } from '../../core-adapter/tasks/routines.ts';
import type { RoutineListAnswer } from '../../window-contract/requests/routines.ts';
import { Button } from '../design/Button.tsx';
import { ClockIcon, PlusIcon } from '../design/icons.tsx';
import { MenuItem, MenuSeparator } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { isGone, isSo, mayCome, useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { isAddedApart, type ReadAnswer, useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { useFresh } from '../page/useFresh.ts';
import { usePassingTime } from '../page/usePassingTime.ts';
import { api } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { whenOf } from '../words/dates.ts';
import { listed } from '../words/joined.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { Part } from './Part.tsx';
import { RoutineDialog, weekdays } from './RoutineDialog.tsx';
import { routineWords } from './routineWords.ts';

export function Routines() {
  const t = useWords(routineWords);
  const listed = useAnswer(() => api.routines.list());
  useFresh(listed);
  const [open, setOpen] = useState<Routine | 'new' | null>(null);
  const { answer, refusal, again } = listed;
  // This Core has none.
  if (!answer && refusal?.status === 404) return null;
  const add = (
    <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen('new')}>
      {t.add}
    </Button>
  );
  return (
    <Part title={t.routines} action={isAddedApart(listed, answer?.routines.length === 0) && add}>
      <Answered of={listed} lines={1}>
        {({ routines }) =>
          routines.length === 0 ? (
            <Nothing action={add}>{t.about}</Nothing>
          ) : (
            <Rows label={t.routines}>
              {routines.map(one => (
                <RoutineRow key={one.id} routine={one} onEdit={() => setOpen(one)} again={again} />
              ))}
            </Rows>
          )
        }
      </Answered>
      {open && <RoutineDialog routine={open === 'new' ? null : open} onClose={() => setOpen(null)} onSaved={again} />}
    </Part>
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
  const { id, name, nextRunAt, lastRunAt, lastRunStatus, schedule } = routine;
  const list = async () => (await again())?.routines ?? null;
  const now = async () => (await list())?.find(one => one.id === id) ?? null;
  const switching = useChanges({ answer: routine, again: now }, part => api.routines.update(id, part));
  const running = useAction(
    () => api.routines.runNow(id),
    // One that hasn't begun yet may still do so.
    () => mayCome(isSo(now, one => one.lastRunAt !== lastRunAt)),
  );
  const removing = useAction(
    () => api.routines.remove(id),
    () => isGone(list, one => one.id === id),
  );
  const { recurrence, weekday, timeOfDay, cronExpression } = schedule;
  const day = recurrence === 'weekly' && weekday !== undefined ? weekdays(language)[weekday] : null;
  const shown = (at: string, isExact: boolean) => {
    const date = new Date(at);
    if (Number.isNaN(date.getTime())) return at;
    return isExact ? date.toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' }) : whenOf(at, language);
  };
  const often = day ? t.everyWeekOn(day) : t[recurrence];
  const ofCron = isInWords(schedule) ? schedule.humanSummary : listed([often, cronExpression ?? []].flat(), language);
  const when = recurrence === 'custom_cron' ? ofCron : timeOfDay ? t.at(often, timeOfDay) : often;
  // Once Core tells of that run, its own words say so.
  const [startedAfter, setStartedAfter] = useState<string>();
  async function runNow() {
    setStartedAfter(lastRunAt);
    await running.run();
    void again();
  }
  async function remove() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToDelete(name),
      confirmLabel: common.delete,
      destructive: true,
    });
    if (isSure && (await removing.run())) again();
  }
  const refusal = switching.refusal ?? running.refusal ?? removing.refusal;
  const isOn = (switching.shown ?? routine).enabled;
  const about = usePassingTime(() => {
    // Of most the schedule tells the time of day.
    const next = nextRunAt && t.next(shown(nextRunAt, recurrence === 'once' || recurrence === 'custom_cron'));
    const last = lastRunAt && shown(lastRunAt, false);
    const hasFailed = NOT_DONE.has(lastRunStatus ?? '');
    // What went wrong stands where it is never cut off.
    return [last && hasFailed && t.lastNotDone(last), when, isOn ? next : t.paused, last && !hasFailed && t.last(last)]
      .filter(Boolean)
      .join(' · ');
  });
  return (
    <Row
      icon={ClockIcon}
      is={isOn ? undefined : 'off'}
      title={name}
      about={about}
      end={running.answer && startedAfter === lastRunAt && t.started}
      isBusy={running.isBusy || removing.isBusy}
      onPress={onEdit}
      below={refusal && <Refused refusal={refusal}>{t.notDone}</Refused>}
    >
      <Switch label={t.isOn(name)} checked={isOn} onChecked={on => void switching.change({ enabled: on })} />
      <MoreMenu of={name}>
        <MenuItem disabled={running.isBusy} onClick={() => void runNow()}>
          {t.runNow}
        </MenuItem>
        <MenuItem onClick={onEdit}>{t.change}</MenuItem>
        <MenuSeparator />
        <MenuItem isDanger disabled={removing.isBusy} onClick={() => void remove()}>
          {common.delete}
        </MenuItem>
      </MoreMenu>
    </Row>
  );
}
