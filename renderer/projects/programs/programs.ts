/** The runs of this computer, bound to the window's own stores. */
import { lazy } from 'react';
import { asks, notices, ongoingWork } from '../../page/asks.ts';
import { losesOnReload } from '../../page/busy.ts';
import { chats } from '../../runner/approvals/approvals.ts';
import { api } from '../../state/bridge.ts';
import { carry } from '../../state/carried.ts';
import { connection, session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { createLocalRuns } from './localRuns.ts';
import { createPausedAsks } from './pausedAsks.ts';
import { followPreparing } from './preparing.ts';

export const localRuns = createLocalRuns({ api, chats, notices, asks, now: ongoingWork });
export const pausedAsks = createPausedAsks({
  api,
  chats,
  asks,
  runs: localRuns,
  say: text => textIn(text, settings.get().language),
  Fields: lazy(async () => ({ default: (await import('./AnswerField.tsx')).AnswerField })),
});
carry(
  'answers',
  () => [...pausedAsks.typed.get().byId],
  all => {
    for (const [id, text] of all) pausedAsks.type(id, text);
  },
);
losesOnReload(() => [...pausedAsks.typed.get().byId.values()].some(Boolean));
pausedAsks.start();
localRuns.start();
followPreparing({ api, chats, now: ongoingWork });
// Core may not have been there to say what a run waits for.
connection.onChanged(() => void (session.get().phase === 'signedIn' && localRuns.load()));
session.onSignedIn(() => void localRuns.load());
