import { useState } from 'react';
import {
  AdminReplayAnswer,
  type AdminReport,
  AdminReportAnswer,
  AdminReportsAnswer,
} from '../../core-contracts/account/adminAnswers.ts';
import { reportWords } from '../account/reports/reportWords.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { isRefusal } from '../state/bridge.ts';
import { whenOf } from '../words/dates.ts';
import { labelled } from '../words/joined.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { closeReport, consoleAnswer, listReports, readReport, replayOf, takeReport } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';

const STATUSES = ['open', 'reviewing', 'closed'] as const;
type Status = (typeof STATUSES)[number];

/** What people have reported, for who looks after it. */
export function Reports() {
  const t = useWords(adminWords);
  const words = useWords(reportWords);
  const [status, setStatus] = useState<Status>('open');
  return (
    <>
      <div>
        <Select<Status>
          label={t.reports}
          value={status}
          options={STATUSES.map(value => ({ value, label: words[value] }))}
          onValue={setStatus}
        />
      </div>
      <Found key={status} status={status} />
    </>
  );
}

function Found({ status }: { status: Status }) {
  const t = useWords(adminWords);
  const first = useAnswer(() => consoleAnswer(listReports({ status }), AdminReportsAnswer));
  const [further, setFurther] = useState<readonly AdminReport[]>([]);
  const reading = useAction(async (cursor: string) => {
    const next = await consoleAnswer(listReports({ status, cursor }), AdminReportsAnswer);
    if (!isRefusal(next)) setFurther(before => [...before, ...next.reports]);
    return next;
  });
  return (
    <Answered of={first} lines={4}>
      {({ reports, nextCursor }) => {
        const all = [...reports, ...further];
        const cursor = reading.answer ? reading.answer.nextCursor : nextCursor;
        if (all.length === 0) return <Nothing>{t.noReports}</Nothing>;
        return (
          <>
            {all.map(one => (
              <Report key={one.reportId} first={one} />
            ))}
            <Refused refusal={reading.refusal}>{t.notLoaded}</Refused>
            {cursor && (
              <Button kind="quiet" size="small" busy={reading.isBusy} onClick={() => void reading.run(cursor)}>
                {t.moreReports}
              </Button>
            )}
          </>
        );
      }}
    </Answered>
  );
}

function Report({ first }: { first: AdminReport }) {
  const t = useWords(adminWords);
  const words = useWords(reportWords);
  const language = useLanguage();
  const [resolution, setResolution] = useState('');
  const changing = useAction(
    (next: 'reviewing' | 'closed') =>
      consoleAnswer(
        next === 'closed' ? closeReport(first.reportId, resolution.trim()) : takeReport(first.reportId),
        AdminReportAnswer,
      ),
    async next => {
      const now = await consoleAnswer(readReport(first.reportId), AdminReportAnswer);
      return isRefusal(now) ? null : now.report.status === next && now;
    },
  );
  const looking = useAction((runId: string, reportId: string) =>
    consoleAnswer(replayOf(runId, reportId), AdminReplayAnswer),
  );
  const { reportId, targetKind, targetId, reason, note, status, resolutionNote, createdAt } =
    changing.answer?.report ?? first;
  return (
    <Card
      title={[words[reason], targetKind && words[targetKind]].filter(Boolean).join(' · ')}
      about={whenOf(createdAt, language)}
    >
      {note && <CardRow label={note}>{null}</CardRow>}
      {resolutionNote && (
        <CardRow label={t.resolution} about={resolutionNote}>
          {null}
        </CardRow>
      )}
      {status !== 'closed' && targetKind === 'run' && (
        <CardRow label={t.reported} about={<Said of={looking.answer?.messages} />}>
          <Button size="small" busy={looking.isBusy} onClick={() => void looking.run(targetId, reportId)}>
            {t.look}
          </Button>
        </CardRow>
      )}
      {status === 'open' && (
        <CardRow label={t.takeAbout}>
          <Button size="small" busy={changing.isBusy} onClick={() => void changing.run('reviewing')}>
            {t.take}
          </Button>
        </CardRow>
      )}
      {status === 'reviewing' && (
        <CardRow
          label={t.resolution}
          about={
            <TextField label={t.resolution} hideLabel maxLength={1_000} value={resolution} onValue={setResolution} />
          }
        >
          <Button size="small" busy={changing.isBusy} onClick={() => void changing.run('closed')}>
            {t.close}
          </Button>
        </CardRow>
      )}
      <Refused refusal={changing.refusal ?? looking.refusal}>{t.notChanged}</Refused>
    </Card>
  );
}

function Said({ of = [] }: { of?: readonly { role: string; content: string }[] | undefined }) {
  const t = useWords(adminWords);
  const language = useLanguage();
  const who = (role: string) => (role === 'user' ? t.saidBy : role === 'assistant' ? t.answeredBy : role);
  return of.map(({ role, content }, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: they never change their places.
    <p key={at}>{labelled(who(role), content, language)}</p>
  ));
}
