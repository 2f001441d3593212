import { useState } from 'react';
import { AdminUsageSummary, AdminUsageUsersAnswer } from '../../core-contracts/account/adminAnswers.ts';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Card } from '../design/Card.tsx';
import { DownloadIcon } from '../design/icons.tsx';
import { Select } from '../design/Select.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { saveFile } from '../page/saveFile.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { consoleAnswer, readUsage } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';
import './Usage.css';

const PERIODS = ['7', '30', '90', '365'] as const;
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);

/** A table for a spreadsheet. */
const readExport = record({ csv: text(Number.POSITIVE_INFINITY, 0), fileName: text() });

export function Usage() {
  const t = useWords(adminWords);
  const language = useLanguage();
  const [period, setPeriod] = useState<(typeof PERIODS)[number]>('30');
  const from = daysAgo(Number(period) - 1);
  const summary = useAnswer(() => consoleAnswer(readUsage('summary', from), AdminUsageSummary), from);
  const users = useAnswer(() => consoleAnswer(readUsage('users', from), AdminUsageUsersAnswer), from);
  const exporting = useAction(() => consoleAnswer(readUsage('export', from), readExport));
  const figure = (value: number) => value.toLocaleString(language);
  async function save() {
    const table = await exporting.run();
    if (table) saveFile(table.fileName, table.csv, 'text/csv;charset=utf-8');
  }
  return (
    <>
      <div className="Usage-choice">
        <Select
          label={t.period}
          value={period}
          options={PERIODS.map(value => ({ value, label: t.lastDays(Number(value)) }))}
          onValue={next => setPeriod(next)}
        />
        <Button icon={DownloadIcon} busy={exporting.isBusy} onClick={() => void save()}>
          {t.export}
        </Button>
      </div>
      <Refused refusal={exporting.refusal}>{t.notExported}</Refused>
      <Card>
        <Answered of={summary} lines={2}>
          {({ users: count, ...used }) => (
            <dl className="Usage-summary">
              {(['input', 'output', 'credits'] as const).map(key => (
                <div key={key}>
                  <dt>{t[key]}</dt>
                  <dd>{figure(used[key])}</dd>
                </div>
              ))}
              <div>
                <dt>{t.users}</dt>
                <dd>{figure(count)}</dd>
              </div>
            </dl>
          )}
        </Answered>
      </Card>
      <Card>
        <Answered of={users} lines={6}>
          {({ users: all }) => (
            <table>
              <thead>
                <tr>
                  <th>{t.user}</th>
                  <th data-figure="">{t.input}</th>
                  <th data-figure="">{t.output}</th>
                  <th data-figure="">{t.credits}</th>
                </tr>
              </thead>
              <tbody>
                {all.map(({ userId, email, input, output, credits }) => (
                  <tr key={userId}>
                    <td>{email ?? userId}</td>
                    <td data-figure="">{figure(input)}</td>
                    <td data-figure="">{figure(output)}</td>
                    <td data-figure="">{figure(credits)}</td>
                  </tr>
                ))}
              </tbody>
            </table>
          )}
        </Answered>
      </Card>
    </>
  );
}
