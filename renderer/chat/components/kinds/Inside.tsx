import { type ReactNode, useMemo } from 'react';
import type { UiEmbeddedSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import { AboutComponent, useAbout } from '../parts/about.tsx';
import { SpecBody } from './SpecBody.tsx';

/** A component inside another one. What is set in it is kept under its own name. */
export function Inside({ name, spec, fallback }: { name: string; spec: UiEmbeddedSpec; fallback: ReactNode }) {
  const outer = useAbout();
  const about = useMemo(() => ({ ...outer, inside: `${outer.inside}/${name}`, actions: [] }), [outer, name]);
  return (
    <AboutComponent value={about}>
      <SpecBody spec={spec} envelope={null} stored={undefined} fallback={fallback} />
    </AboutComponent>
  );
}
