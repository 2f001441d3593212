import { type ReactNode, useId } from 'react';
import type { UiStepsSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import { Button } from '../../../design/Button.tsx';
import { CheckIcon } from '../../../design/icons.tsx';
import { Markdown } from '../../../markdown/Markdown.tsx';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from '../parts/componentWords.ts';
import { useStoredState } from '../parts/useStored.ts';
import { Inside } from './Inside.tsx';
import type { BodyProps } from './SpecBody.tsx';
import './Lists.css';

export function StepsBody({ spec: { items, mode, persist }, stored }: BodyProps<UiStepsSpec>) {
  const t = useWords(componentWords);
  const id = useId();
  const { current: state, set, isOpen } = useStoredState(stored, persist);
  const progress = state?.kind === 'steps' ? state : null;
  const at = Math.max(
    0,
    items.findIndex(one => one.id === progress?.current),
  );
  const done = new Set(progress?.completed.filter(one => items.some(item => item.id === one)));
  const step = items[at]!;
  const isLast = at === items.length - 1;
  const go = (to: number, completed: Iterable<string> = done) =>
    set({ kind: 'steps', current: items[to]!.id, completed: [...completed] });
  const finish = () => go(isLast ? at : at + 1, new Set([...done, step.id]));
  /** In a row, each step opens the next one. */
  const isOpenTo = (to: number) => mode === 'free' || to <= at || items.slice(0, to).every(one => done.has(one.id));
  const isAllDone = done.size === items.length;
  return (
    <div className="Component-box Lists">
      <ol className="Lists-steps" aria-label={t.step(at + 1, items.length)}>
        {items.map((item, to) => (
          <li key={item.id}>
            <button
              type="button"
              aria-current={to === at ? 'step' : undefined}
              data-done={done.has(item.id) || undefined}
              disabled={!isOpenTo(to)}
              title={item.title}
              onClick={() => go(to)}
            >
              {done.has(item.id) ? <CheckIcon size={13} /> : to + 1}
              <span className="Unseen">{item.title}</span>
            </button>
          </li>
        ))}
      </ol>
      <section aria-labelledby={id} className="Lists-step">
        <h3 id={id}>{step.title}</h3>
        <Markdown key={step.id} text={step.body} />
        {step.embed && (
          <Inside key={`embed ${step.id}`} name={step.id} spec={step.embed} fallback={null as ReactNode} />
        )}
      </section>
      <div className="Component-actions">
        {at > 0 && (
          <Button size="small" onClick={() => go(at - 1)}>
            {t.back}
          </Button>
        )}
        {isAllDone ? (
          <Button size="small" onClick={() => go(0, [])}>
            {t.again}
          </Button>
        ) : (
          <Button size="small" kind="primary" onClick={finish}>
            {isLast ? t.lastDone : t.stepDone}
          </Button>
        )}
        <span className="Component-note">{t.done(done.size, items.length)}</span>
      </div>
      {isOpen && <p className="Component-note">{t.notKept}</p>}
    </div>
  );
}
