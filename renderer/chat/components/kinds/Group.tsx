import type { UiGroupSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import { ErrorBoundary } from '../../../errors/ErrorBoundary.tsx';
import { Fallback } from '../parts/Fallback.tsx';
import { Inside } from './Inside.tsx';
import type { BodyProps } from './SpecBody.tsx';

export const GroupBody = ({ spec: { layout, children } }: BodyProps<UiGroupSpec>) => (
  <div className="Component-group" data-layout={layout}>
    {children.map(({ title, fallbackText, spec }, at) => {
      const fallback = <Fallback text={fallbackText} />;
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change their order.
        <section key={at} aria-label={title ?? undefined}>
          {title && <h3 className="Component-title">{title}</h3>}
          <ErrorBoundary scope="ui-component-child" about={spec} instead={fallback}>
            {spec ? <Inside name={String(at)} spec={spec} fallback={fallback} /> : fallback}
          </ErrorBoundary>
        </section>
      );
    })}
  </div>
);
