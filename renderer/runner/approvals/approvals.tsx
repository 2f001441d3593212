/** The Runner's questions, bound to the window's own stores. */
import { lazy, Suspense } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { asks } from '../../page/asks.ts';
import type { Ask } from '../../page/slots.ts';
import { api } from '../../state/bridge.ts';
import { session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { createApprovalAsks } from './approvalAsks.ts';

const Facts = lazy(async () => ({ default: (await import('./ApprovalFacts.tsx')).ApprovalFacts }));
/** The card stands while its facts are loaded. */
const Fields = ({ ask }: { ask: Ask }) => (
  <Suspense fallback={null}>
    <Facts ask={ask} />
  </Suspense>
);

export const approvals = createApprovalAsks({
  api,
  asks,
  say: text => textIn(text, settings.get().language),
  Fields,
  clock: systemClock,
});

approvals.start();
session.onIdentity(({ phase }) => {
  approvals.reset();
  if (phase === 'signedIn') void approvals.load();
});
