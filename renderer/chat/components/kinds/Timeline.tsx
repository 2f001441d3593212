import type { UiTimelineItem } from '../../../../core-adapter/ui-components/componentElements.ts';
import type { UiTimelineSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import type { Language } from '../../../state/settings.ts';
import { useLanguage, useWords } from '../../../words/useWords.ts';
import { useAbout } from '../parts/about.tsx';
import { componentWords } from '../parts/componentWords.ts';
import type { BodyProps } from './SpecBody.tsx';
import './Lists.css';

type Item = UiTimelineItem & { evidence?: readonly number[] };

export function TimelineBody({ spec: { lanes, items } }: BodyProps<UiTimelineSpec>) {
  const { evidence } = useAbout();
  // An index behind the sources that were kept leads nowhere.
  const known = items.map(item => ({ ...item, evidence: item.evidence.filter(at => at < evidence) }));
  const shown = lanes.filter(lane => known.some(item => item.lane === lane.id));
  if (shown.length === 0) return <Events items={known} />;
  const others = known.filter(({ lane }) => lane === null);
  return (
    <div className="Lists-lanes">
      {shown.map(({ id, label }) => (
        <section key={id} aria-label={label}>
          <h3 className="Lists-lane">{label}</h3>
          <Events items={known.filter(({ lane }) => lane === id)} />
        </section>
      ))}
      {others.length > 0 && <Events items={others} />}
    </div>
  );
}

export function Events({ items }: { items: readonly (Item | null)[] }) {
  const t = useWords(componentWords);
  const language = useLanguage();
  return (
    <ol className="Lists-events">
      {items.map(
        item =>
          item && (
            <li key={item.id}>
              <span className="Lists-when">
                {[item.at && whenText(item.at, language), item.day !== null && t.day(item.day), item.slot]
                  .filter(Boolean)
                  .join(' · ')}
              </span>
              <span className="Lists-text">
                <strong>{item.title}</strong>
                {item.detail && <span className="Lists-note">{item.detail}</span>}
                {item.evidence && item.evidence.length > 0 && (
                  <span className="Lists-note">{t.sources(item.evidence.length)}</span>
                )}
              </span>
            </li>
          ),
      )}
    </ol>
  );
}

/** A day of the calendar, and its time where there is one: as it is written, in no time zone. */
function whenText(at: string, language: Language): string {
  const [date = '', time] = at.split('T');
  const day = new Date(`${date}T00:00Z`);
  if (Number.isNaN(day.getTime())) return at;
  const words = day.toLocaleDateString(language, { dateStyle: 'medium', timeZone: 'UTC' });
  return time ? `${words}${language === 'zh' ? ' ' : ', '}${time}` : words;
}
