/** What waits for the person on this computer, bound to the window's own stores. */
import { lazy } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { asks } from '../../page/asks.ts';
import { api } from '../../state/bridge.ts';
import { session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { createApprovalAsks } from './approvalAsks.ts';
import { createHeldAsks } from './heldAsks.ts';
import { createRunChats } from './runChats.ts';
import { createSandboxAsks } from './sandboxAsks.ts';

const ApprovalFacts = lazy(async () => ({ default: (await import('./ApprovalFacts.tsx')).ApprovalFacts }));
const HeldFacts = lazy(async () => ({ default: (await import('./HeldFacts.tsx')).HeldFacts }));

const language = () => settings.get().language;
export const chats = createRunChats(api);
export const approvals = createApprovalAsks({
  api,
  chats,
  asks,
  clock: systemClock,
  say: text => textIn(text, language()),
  Fields: ApprovalFacts,
});
export const heldApprovals = createHeldAsks({ api, chats, asks, language, Fields: HeldFacts });
export const sandbox = createSandboxAsks({ api, chats, asks });

for (const store of [chats, approvals, heldApprovals, sandbox]) store.start();
session.onIdentity(({ phase }) => {
  for (const store of [chats, approvals, heldApprovals, sandbox]) store.reset();
  if (phase !== 'signedIn') return;
  void approvals.load();
  void heldApprovals.reload();
  void sandbox.load();
});
