/** What the person asked VeskBrell to keep in view until it is done. */
import { useRef } from 'react';
import type { ToldPersonalTask } from '../../../core-adapter/knowledge/personalTasks.ts';
import { Button } from '../../design/Button.tsx';
import { TasksIcon } from '../../design/icons.tsx';
import { MenuItem } from '../../design/Menu.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, isOutdated, Nothing, Refused } from '../../page/Answered.tsx';
import { isSo, useAction } from '../../page/answers.ts';
import { MoreMenu } from '../../page/MoreMenu.tsx';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

type Disposition = ToldPersonalTask['binding']['disposition'];

const LOOK_AGAIN_MS = 15_000;

const STATUS = {
  queued: 'running',
  route_deciding: 'running',
  routed: 'running',
  executing: 'running',
  succeeded: 'done',
  failed: 'failed',
  timed_out: 'failed',
  cancelled: 'stopped',
} as const;

export function PersonalTasks() {
  const t = useWords(areaWords);
  const isOpened = useRef(false);
  const asked = useAnswer(() => {
    // Later the page asks by itself, and leaves a Core alone that cannot answer.
    const fresh = !isOpened.current;
    isOpened.current = true;
    return api.personalAssistant.tasks({ fresh });
  });
  const { answer, refusal } = asked;
  const isUnderWay = answer?.tasks.some(({ status }) => status !== null && STATUS[status] === 'running') ?? false;
  useLookAgain(asked, isUnderWay, LOOK_AGAIN_MS);
  // Switched off for this account, not there, or never used.
  if (!answer && (!refusal || refusal.status === 404 || refusal.status === 403)) return null;
  if (answer?.tasks.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.tasks}</h2>
      </div>
      <Answered of={asked} lines={2}>
        {({ tasks, more }) => (
          <>
            <Rows isWhole>
              {tasks.map(task => (
                <TaskRow key={task.binding.id} task={task} again={async () => (await asked.again())?.tasks ?? null} />
              ))}
            </Rows>
            {more && <Nothing>{t.more}</Nothing>}
          </>
        )}
      </Answered>
    </section>
  );
}

const WAYS: Readonly<Record<Disposition, readonly (readonly [Disposition, 'close' | 'archive' | 'reopen'])[]>> = {
  tracking: [
    ['closed', 'close'],
    ['archived', 'archive'],
  ],
  closed: [
    ['tracking', 'reopen'],
    ['archived', 'archive'],
  ],
  archived: [['tracking', 'reopen']],
};

interface RowProps {
  task: ToldPersonalTask;
  again(): Promise<readonly ToldPersonalTask[] | null>;
}

function TaskRow({ task: { binding, goalText, status }, again }: RowProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const { id, disposition, revision: expectedRevision, conversationId, updatedAt } = binding;
  const changing = useAction(
    (next: Disposition) => api.personalAssistant.updateTask(id, { expectedRevision, disposition: next }),
    next => isSo(again, all => all.some(one => one.binding.id === id && one.binding.disposition === next)),
    again,
  );
  const { refusal } = changing;
  return (
    <Row
      isBusy={changing.isBusy}
      icon={TasksIcon}
      title={goalText.length > 300 ? `${goalText.slice(0, 300)}…` : goalText}
      about={[status && t[STATUS[status]], t[disposition], moment(updatedAt)].filter(Boolean).join(' · ')}
      below={
        <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
          {t.notDone}
        </Refused>
      }
    >
      <Button size="small" onClick={() => route.openChat(conversationId)}>
        {t.openChat}
      </Button>
      <MoreMenu of={goalText}>
        {WAYS[disposition].map(([next, words]) => (
          <MenuItem key={next} onClick={() => void changing.run(next)}>
            {t[words]}
          </MenuItem>
        ))}
      </MoreMenu>
    </Row>
  );
}
