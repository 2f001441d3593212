import { type OwnReport, OwnReportsAnswer } from '../../../core-contracts/account/ownReports.ts';
import { Section } from '../../design/Card.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { whenOf } from '../../words/dates.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { reportWords } from './reportWords.ts';

export const readOwnReports = () =>
  part(api.contentReports.request('GET'), ({ payload }) => OwnReportsAnswer(payload)?.reports);

/** What the person has reported, and what became of it. */
export function OwnReports() {
  const t = useWords(reportWords);
  const reports = useAnswer(readOwnReports);
  return (
    <Section title={t.ownReports}>
      <Answered of={reports} lines={1}>
        {all =>
          all.length === 0 ? (
            <Nothing>{t.noReports}</Nothing>
          ) : (
            <Rows isWhole>
              {all
                .toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
                .map(one => (
                  <ReportRow key={one.reportId} report={one} />
                ))}
            </Rows>
          )
        }
      </Answered>
    </Section>
  );
}

const STATUSES = { open: 'open', reviewing: 'reviewing', closed: 'closed' } as const;

function ReportRow({ report: { targetKind, reason, note, status, createdAt } }: { report: OwnReport }) {
  const t = useWords(reportWords);
  const language = useLanguage();
  const known = STATUSES[status as keyof typeof STATUSES];
  return (
    <Row
      title={[t[reason], targetKind && t[targetKind]].filter(Boolean).join(' · ')}
      about={
        <>
          {note && <span className="Row-line">{note}</span>}
          {whenOf(createdAt, language)}
        </>
      }
      end={known && t[known]}
    />
  );
}
