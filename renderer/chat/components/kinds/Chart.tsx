import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { chartData, type UiChartSpec } from '../../../../core-adapter/ui-components/specs/chartSpec.ts';
import { BoundedMap } from '../../../../shared/boundedMap.ts';
import { Skeleton } from '../../../design/Skeleton.tsx';
import type { Language } from '../../../state/settings.ts';
import { useLanguage, useWords } from '../../../words/useWords.ts';
import { type ChartMark, type DrawnChart, drawChart } from '../parts/chartWorker.ts';
import { componentWords } from '../parts/componentWords.ts';
import { DrawLater } from '../parts/DrawLater.tsx';
import { RemoteState } from '../parts/RemoteState.tsx';
import { SERIES } from '../parts/series.ts';
import { type Colours, useColours } from '../parts/useColours.ts';
import { useRemoteRows } from '../parts/useRemoteRows.ts';
import { LEAST_SCALE, useWidth } from '../parts/useWidth.ts';
import './Chart.css';
import type { BodyProps } from './SpecBody.tsx';

export function ChartBody({ spec, envelope, fallback }: BodyProps<UiChartSpec>) {
  const t = useWords(componentWords);
  const [remote, again] = useRemoteRows(envelope);
  if (remote && remote.state !== 'here') return <RemoteState of={remote} again={again} />;
  // Data that nobody has make an empty chart, which tells less than its text.
  if (!remote && chartData(spec.vegaLite)?.['name'] === 'dataRef') return fallback;
  return (
    <>
      <Chart plan={spec.vegaLite} rows={remote?.rows ?? null} fallback={fallback} />
      {remote?.isCut && <p className="Component-note">{t.cut}</p>}
    </>
  );
}

const DAYS = [...'日一二三四五六'];
const MONTHS = Array.from({ length: 12 }, (_, at) => `${at + 1}月`);
const DATE = '%Y年%-m月%-d日';
/** How an axis and a mark name times. Without it they do so in English. */
const TIMES: Readonly<Record<Language, object>> = {
  en: {},
  zh: {
    timeFormat: DATE,
    locale: {
      time: {
        dateTime: `${DATE} %H:%M:%S`,
        date: DATE,
        time: '%H:%M:%S',
        periods: ['上午', '下午'],
        days: DAYS.map(day => `星期${day}`),
        shortDays: DAYS.map(day => `周${day}`),
        months: MONTHS,
        shortMonths: MONTHS,
      },
    },
  },
};

const configOf = ({ text, muted, line, accent, isDark }: Colours, font: string, language: Language) => ({
  ...TIMES[language],
  background: 'transparent',
  font,
  padding: 4,
  view: { stroke: 'transparent', continuousHeight: 240, discreteHeight: { step: 24 } },
  // Small charts beside each other, as many as there is room for.
  facet: { columns: 3 },
  concat: { columns: 3 },
  title: { color: text, subtitleColor: muted, anchor: 'start', fontSize: 14 },
  axis: {
    labelColor: muted,
    titleColor: muted,
    gridColor: line,
    domainColor: line,
    tickColor: line,
    titleFontWeight: 500,
  },
  legend: { labelColor: text, titleColor: muted, orient: 'bottom' },
  header: { labelColor: text, titleColor: muted },
  mark: { color: accent },
  text: { color: text },
  range: { category: SERIES[isDark ? 'dark' : 'light'] },
});

interface ChartProps {
  plan: Readonly<Record<string, unknown>>;
  /** In the place of data that the plan only names. */
  rows: readonly object[] | null;
  fallback: ReactNode;
}

/** A chart that comes into sight again stands there at once, as it was; one that failed does not take its time once more. */
const drawnBefore = new BoundedMap<
  ChartProps['plan'],
  {
    rows: ChartProps['rows'];
    width: number;
    colours: Colours;
    language: Language;
    chart: DrawnChart | 'failed' | 'late';
  }
>(20);

export function Chart({ plan, rows, fallback }: ChartProps) {
  const place = useRef<HTMLDivElement>(null);
  const width = useWidth(place);
  const colours = useColours();
  const language = useLanguage();
  const [drawn, setDrawn] = useState<DrawnChart | 'failed' | 'late' | 'away' | null>(() => {
    const before = drawnBefore.get(plan);
    return before?.rows === rows ? before.chart : null;
  });
  const [tries, setTries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try draws anew.
  useEffect(() => {
    if (width === 0) return;
    const before = drawnBefore.get(plan);
    const isSame = before?.width === width && before.colours === colours && before.language === language;
    if (isSame && before.rows === rows) {
      setDrawn(before.chart);
      return;
    }
    let isHere = true;
    const config = configOf(colours, getComputedStyle(document.body).fontFamily, language);
    drawChart({ plan, rows, config, width }, () => isHere).then(
      made => {
        // Nobody wanted it any more, and so it was not even tried.
        if (!isHere && !made) return;
        const chart = made ?? 'failed';
        drawnBefore.set(plan, { rows, width, colours, language, chart });
        if (isHere) setDrawn(chart);
      },
      () => isHere && setDrawn('away'),
    );
    return () => {
      isHere = false;
    };
  }, [plan, rows, width, colours, language, tries]);

  function again() {
    drawnBefore.delete(plan);
    setTries(tries + 1);
  }
  const isDrawn = drawn !== null && typeof drawn === 'object';
  return (
    <div ref={place} className="Chart" data-scrolled={(isDrawn && isLarge(drawn, width)) || undefined}>
      {drawn === null && <Skeleton height={240} />}
      {isDrawn && <ChartPicture chart={drawn} />}
      {typeof drawn === 'string' && fallback}
      {(drawn === 'late' || drawn === 'away') && <DrawLater again={again} />}
    </div>
  );
}

/** A higher one is scrolled in its place: it must not push the answer away. */
const HIGH = 900;
const isLarge = ({ width, height }: DrawnChart, room: number) =>
  height > HIGH || (room > 0 && width * LEAST_SCALE > room);

const NEAR = 14;

/** How far the place lies outside the mark. */
const distance = ({ x, y, width, height }: ChartMark, atX: number, atY: number) =>
  Math.hypot(Math.max(x - atX, 0, atX - x - width), Math.max(y - atY, 0, atY - y - height));

function nearest(marks: readonly ChartMark[], x: number, y: number): number {
  let best = -1;
  let least = NEAR;
  for (const [at, mark] of marks.entries()) {
    const far = distance(mark, x, y);
    const isCloser =
      far < least ||
      (far === least && best >= 0 && mark.width * mark.height < marks[best]!.width * marks[best]!.height);
    if (isCloser) [best, least] = [at, far];
  }
  return best;
}

/** Only ever a picture: nothing in it runs. What its marks stand for is told by pointing at them, and by the arrow keys. */
function ChartPicture({ chart: { address, width, height, marks } }: { chart: DrawnChart }) {
  const t = useWords(componentWords);
  const [at, setAt] = useState(-1);
  const mark = marks[at];
  const point = ({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>) => {
    const { left, top, width: shown } = currentTarget.getBoundingClientRect();
    const scale = width / shown;
    setAt(nearest(marks, (clientX - left) * scale, (clientY - top) * scale));
  };
  const step = (event: KeyboardEvent) => {
    const by = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (event.key === 'Escape' && mark) event.stopPropagation();
    if (event.key === 'Escape') return setAt(-1);
    if (!by || marks.length === 0) return;
    event.preventDefault();
    setAt((Math.max(at, by > 0 ? -1 : 0) + by + marks.length) % marks.length);
  };
  return (
    <section
      className="Chart-picture"
      style={{ minWidth: Math.round(width * LEAST_SCALE) }}
      aria-label={t.chart(marks.length)}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its marks are read by the arrow keys.
      tabIndex={0}
      onPointerMove={point}
      onPointerLeave={() => setAt(-1)}
      onBlur={() => setAt(-1)}
      onKeyDown={step}
    >
      <img src={address} width={width} height={height} alt="" draggable={false} />
      {mark && (
        <>
          <span
            className="Chart-mark"
            style={{
              left: `${(mark.x / width) * 100}%`,
              top: `${(mark.y / height) * 100}%`,
              width: `${(mark.width / width) * 100}%`,
              height: `${(mark.height / height) * 100}%`,
            }}
          />
          <span
            className="Chart-words"
            data-left={mark.x + mark.width / 2 > width / 2 || undefined}
            style={{ left: `${((mark.x + mark.width / 2) / width) * 100}%`, top: `${(mark.y / height) * 100}%` }}
          >
            {mark.words}
          </span>
        </>
      )}
      <span className="Unseen" aria-live="polite">
        {mark?.words}
      </span>
    </section>
  );
}
