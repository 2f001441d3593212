/** The runs of this computer, bound to the window's own stores. */
import { now } from '../../page/asks.ts';
import { chats } from '../../runner/approvals/approvals.tsx';
import { api } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';
import { createLocalRuns } from './localRuns.ts';
import { followPreparing } from './preparing.ts';

export const localRuns = createLocalRuns({ api, chats, now });
localRuns.start();
followPreparing({ api, chats, now });
session.onIdentity(({ phase }) => {
  localRuns.reset();
  if (phase === 'signedIn') void localRuns.load();
});
