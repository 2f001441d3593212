import type { UiLayoutSpec } from '../../../../core-adapter/ui-components/specs/layoutSpec.ts';
import { Markdown } from '../../../markdown/Markdown.tsx';
import type { BodyProps } from './SpecBody.tsx';

export const LayoutBody = ({ spec: { variant, items } }: BodyProps<UiLayoutSpec>) => (
  <div className="Component-cards" data-variant={variant}>
    {items.map(({ title, body, tone, badge }, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change their order.
      <section key={at} className="Component-card" data-tone={tone ?? undefined}>
        {(title || badge) && (
          <header>
            {title && <h3>{title}</h3>}
            {badge && <span className="Component-badge">{badge}</span>}
          </header>
        )}
        <Markdown text={body} />
      </section>
    ))}
  </div>
);
