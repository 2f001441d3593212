import { HandLine } from '../page/HandLine.tsx';
import { useOffered } from '../page/offered.ts';
import type { Tab } from '../page/panes.ts';

/** Who has the hand in the view that is in sight, where that can change. */
export function HandBar({ tab: { kind, ref } }: { tab: Tab }) {
  const view = useOffered().views.find(one => one.kind === kind);
  const hand = view?.hand?.(ref);
  return hand && <HandLine hand={hand} asksStill={() => view?.hand?.(ref)?.isSecret === true} />;
}
