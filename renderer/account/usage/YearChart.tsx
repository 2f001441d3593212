import { type KeyboardEvent, type PointerEvent, useMemo, useState } from 'react';
import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { usageWords } from './usageWords.ts';
import './YearChart.css';
import { dayAfterKey, LEVELS, type YearDay, yearOf } from './year.ts';

/** Of a day's square with its gap, and without, in the drawing's own unit. */
const CELL = 10;
const SIZE = 8.4;
const squareOf = ({ week, weekday }: YearDay) => ({
  x: week * CELL + (CELL - SIZE) / 2,
  y: weekday * CELL + (CELL - SIZE) / 2,
  width: SIZE,
  height: SIZE,
  rx: 2,
});

/**
 * The year day by day. The pointer and the arrow keys go from day to day, and the line below tells what each was. Names
 * of months are no part of the drawing, so that they keep their size while it fits itself to the page.
 */
export function YearChart({ activity }: { activity: UserInsights['activity'] }) {
  const t = useWords(usageWords);
  const language = useLanguage();
  const { days, weeks, months, busiest } = useMemo(() => yearOf(activity), [activity]);
  const [pointed, setPointed] = useState<number | null>(null);
  const [chosen, setChosen] = useState(days.length - 1);
  const [hasFocus, setFocus] = useState(false);

  const say = useMemo(() => {
    const date = { weekday: 'short', day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
    const dates = new Intl.DateTimeFormat(language, date);
    return ({ date, tokens }: YearDay) =>
      t.day(
        dates.format(new Date(date)),
        tokens === null ? t.unknown : tokens === 0 ? t.nothing : t.tokens(tokens.toLocaleString(language)),
      );
  }, [language, t]);
  const month = useMemo(() => new Intl.DateTimeFormat(language, { month: 'short', timeZone: 'UTC' }), [language]);
  const squares = useMemo(
    () =>
      days.map(day => (
        <rect key={day.date} data-level={day.tokens === null ? undefined : day.level} {...squareOf(day)} />
      )),
    [days],
  );

  const onPointerMove = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const week = Math.floor(((clientX - left) / width) * weeks);
    const weekday = Math.min(6, Math.floor(((clientY - top) / height) * 7));
    const at = week * 7 + weekday - days[0]!.weekday;
    setPointed(days[at] ? at : null);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const next = dayAfterKey(event.key, chosen, days.length);
    if (next === null) return;
    event.preventDefault();
    setPointed(null);
    setChosen(next);
  };
  const shown = days[pointed ?? (hasFocus ? chosen : -1)];
  return (
    <figure className="YearChart">
      <div className="YearChart-months" aria-hidden="true">
        {months.map(({ week, date }) => (
          <span key={date} style={{ insetInlineStart: `${(week / weeks) * 100}%` }}>
            {month.format(new Date(date))}
          </span>
        ))}
      </div>
      {/* It takes the keys and speaks for the drawing. */}
      <input
        type="range"
        className="Unseen"
        aria-label={t.yearLabel}
        aria-valuetext={days[chosen] && say(days[chosen])}
        max={days.length - 1}
        value={chosen}
        onChange={event => setChosen(Number(event.target.value))}
        onKeyDown={onKeyDown}
        onFocus={() => setFocus(true)}
        onBlur={() => setFocus(false)}
      />
      <svg
        className="YearChart-days"
        viewBox={`0 0 ${weeks * CELL} ${7 * CELL}`}
        aria-hidden="true"
        onPointerMove={onPointerMove}
        onPointerLeave={() => setPointed(null)}
      >
        {squares}
        {shown && <rect className="YearChart-shown" {...squareOf(shown)} />}
      </svg>
      <figcaption className="YearChart-caption" aria-hidden="true">
        <span>{shown ? say(shown) : busiest && t.busiest(say(busiest))}</span>
        <span className="YearChart-legend">
          {t.less}
          {Array.from({ length: LEVELS + 1 }, (_, level) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the levels are numbers.
            <i key={level} data-level={level} />
          ))}
          {t.more}
        </span>
      </figcaption>
    </figure>
  );
}
