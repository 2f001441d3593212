import { lazy, useState } from 'react';
import type { AskFieldsProps } from '../../page/slots.ts';
import { laterModule } from '../../state/later.ts';

const facts = laterModule(async () => (await import('./ApprovalFacts.tsx')).ApprovalFacts);
const LateFacts = lazy(async () => ({ default: await facts.load() }));
// A question that was first drawn without its facts would grow before the person's eyes.
globalThis.requestIdleCallback?.(() => void facts.load());

export function ApprovalFields(props: AskFieldsProps) {
  // Drawn once it stays the same: another one would lose the place of who types in it.
  const [Facts] = useState(() => facts.loaded ?? LateFacts);
  return <Facts {...props} />;
}
