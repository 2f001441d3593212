import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import type { TokenUsageRow, TokenUsageSummary } from '../../../window-contract/requests/accountPages.ts';
import { Card } from '../../design/Card.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { ChargeList } from '../ChargeList.tsx';
import { Meter, shareOf } from '../Meter.tsx';
import { Rankings } from './Rankings.tsx';
import { Timezone } from './Timezone.tsx';
import { usageWords } from './usageWords.ts';
import './UsagePage.css';
import { YearChart } from './YearChart.tsx';

export function UsagePage() {
  const t = useWords(usageWords);
  const insights = useAnswer(() => part(api.auth.getUserInsights(), it => it.insights));
  const usage = useAnswer(() => part(api.auth.getTokenUsage(), it => it.usage));
  return (
    <>
      <Card title={t.year}>
        <Answered of={insights} lines={8}>
          {({ activity, summary, profile }) => (
            <>
              {summary.activeDays > 0 ? (
                <div className="UsagePage-year">
                  <Total activity={activity} />
                  <YearChart activity={activity} />
                </div>
              ) : (
                <Nothing>{t.noneAbout}</Nothing>
              )}
              <Timezone of={profile} again={async () => (await insights.again())?.profile ?? null} />
            </>
          )}
        </Answered>
      </Card>
      {insights.answer && <Rankings rankings={insights.answer.rankings} />}
      <Card title={t.allowance}>
        <Answered of={usage} lines={6}>
          {summary => <Allowance usage={summary} />}
        </Answered>
      </Card>
      {usage.answer && <Activity entries={usage.answer.activity} />}
    </>
  );
}

function Total({ activity: { summary, days } }: { activity: UserInsights['activity'] }) {
  const t = useWords(usageWords);
  const language = useLanguage();
  const { total } = summary.tokens;
  if (!total.known) return null;
  const count = (total.value ?? 0).toLocaleString(language, { notation: 'compact', maximumSignificantDigits: 3 });
  const active = days.filter(({ tokens }) => !tokens.total.known || tokens.total.value !== 0).length;
  return (
    <p className="UsagePage-total">
      <strong>{count}</strong> {t.totalLabel} {t.onDays(active.toLocaleString(language))}
    </p>
  );
}

/** The rows have labels of Core's in Chinese only: here they go by their names. */
const ROWS = [
  ['fiveHour', 'fiveHour', null],
  ['weekly', 'weekly', null],
  ['plan', 'planRow', 'planRowAbout'],
  ['extra', 'extra', 'extraAbout'],
] as const satisfies readonly [keyof TokenUsageSummary, string, string | null][];

function Allowance({ usage }: { usage: TokenUsageSummary }) {
  const t = useWords(usageWords);
  const language = useLanguage();
  const figure = (value: number) => value.toLocaleString(language);
  const wordsOf = ({ limit, used, remaining }: TokenUsageRow) => {
    if (limit !== null && remaining !== null) return t.usedOf(figure(used), figure(limit));
    return remaining === null ? t.used(figure(used)) : t.left(figure(remaining));
  };
  // A Core that tells nothing of the packs still tells what is left of them.
  const extra = { ...usage.extra, limit: null, remaining: usage.extra.remaining ?? usage.balance };
  const rows = { ...usage, extra };
  return ROWS.map(([key, label, about]) => {
    const row = rows[key];
    // Without a limit of its own a window says nothing about how much is used.
    const isOpen = (key === 'fiveHour' || key === 'weekly') && row.limit === null;
    return (
      <Meter
        key={key}
        label={t[label]}
        value={isOpen ? t.provided : wordsOf(row)}
        share={row.limit !== null && row.remaining !== null ? shareOf(row.used, row.limit) : null}
        about={about && t[about]}
      />
    );
  });
}

/** What stands on the account's credits, in Core's words and order. */
function Activity({ entries }: { entries: TokenUsageSummary['activity'] }) {
  const t = useWords(usageWords);
  const language = useLanguage();
  const charges = entries.map(({ id, description, amount, balanceAfter, createdAt }) => ({
    id,
    what: description || t.unnamed,
    about: t.left(balanceAfter.toLocaleString(language)),
    at: createdAt,
    credits: amount,
  }));
  return <ChargeList title={t.activity} charges={charges} />;
}
