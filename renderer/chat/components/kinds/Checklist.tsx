import type { UiComponentStateValue } from '../../../../core-adapter/ui-components/componentState.ts';
import type { UiChecklistSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from '../parts/componentWords.ts';
import { useStoredState } from '../parts/useStored.ts';
import type { BodyProps } from './SpecBody.tsx';
import './Lists.css';

const tickedIn = (state: UiComponentStateValue | null): readonly string[] =>
  state?.kind === 'checklist' ? state.checked : [];

export function ChecklistBody({ spec, stored }: BodyProps<UiChecklistSpec>) {
  const t = useWords(componentWords);
  const { current, set, isOpen } = useStoredState(stored, spec.persist);
  const ids = spec.groups.flatMap(({ items }) => items.map(({ id }) => id));
  // An item that is gone stays ticked nowhere.
  const ticked = new Set(tickedIn(current).filter(id => ids.includes(id)));
  const tick = (id: string) =>
    set({ kind: 'checklist', checked: ticked.has(id) ? [...ticked].filter(one => one !== id) : [...ticked, id] });
  return (
    <div className="Component-box Lists">
      {spec.progress === 'count' && (
        <div className="Lists-progress">
          <progress value={ticked.size} max={ids.length} aria-label={t.done(ticked.size, ids.length)} />
          <span>{t.done(ticked.size, ids.length)}</span>
        </div>
      )}
      {spec.groups.map(group => (
        <CheckGroup key={group.id} group={group} ticked={ticked} tick={tick} />
      ))}
      {isOpen && <p className="Component-note">{t.notKept}</p>}
    </div>
  );
}

interface CheckGroupProps {
  group: {
    label: string | null;
    timeLabel: string | null;
    items: readonly ({ id: string; text: string; note: string | null; timeLabel: string | null } | null)[];
  };
  ticked?: ReadonlySet<string>;
  /** Missing while the list still grows. */
  tick?: (id: string) => void;
}

export const CheckGroup = ({ group: { label, timeLabel, items }, ticked, tick }: CheckGroupProps) => (
  <fieldset className="Lists-group">
    {label && (
      <legend>
        {label}
        {timeLabel && <span className="Lists-time">{timeLabel}</span>}
      </legend>
    )}
    {items.map(
      item =>
        item && (
          <label key={item.id} className="Lists-item">
            <input
              type="checkbox"
              checked={ticked?.has(item.id) ?? false}
              disabled={!tick}
              onChange={() => tick?.(item.id)}
            />
            <span className="Lists-text">
              {item.text}
              {item.note && <span className="Lists-note">{item.note}</span>}
            </span>
            {item.timeLabel && <span className="Lists-time">{item.timeLabel}</span>}
          </label>
        ),
    )}
  </fieldset>
);
