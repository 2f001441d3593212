/** A companion in the person's browser, which takes a few seconds for whatever it is sent. */
import { browserCompanionRoutes } from '../../../core-contracts/tasks/relayedRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

const STARTS_AFTER_MS = 1_000;
const TAKES_MS = 6_000;
const COMPANION = {
  id: 'companion-1',
  label: 'Chrome on the laptop',
  browser: 'chrome',
  platform: 'linux',
  status: 'online',
  isOnline: true,
};

export function companionHandlers({ accounts, records, clock }: Core) {
  const dispatches = records.listed<JsonRecord & { userId: string; at: number }>('dispatches');
  const told = ({ at, userId: _, ...dispatch }: JsonRecord & { at: number }) => {
    const age = clock.now() - at;
    if (age < STARTS_AFTER_MS) return { ...dispatch, status: 'pending' };
    if (age < TAKES_MS) return { ...dispatch, status: 'running' };
    return { ...dispatch, status: 'completed', resultSummary: `Done: ${dispatch['instruction']}` };
  };
  return serve(browserCompanionRoutes, accounts.signedIn, {
    list: () => ok({ devices: [COMPANION] }),
    create({ account, body }) {
      const id = hex('dispatch');
      const facts = { ...body, id, targetDeviceId: COMPANION.id, createdAt: iso(clock.now()) };
      const dispatch = { ...facts, userId: account.userId, at: clock.now() };
      dispatches.put(id, dispatch);
      return ok({ dispatch: told(dispatch), targetDevice: COMPANION });
    },
    get({ account, values }) {
      const found = dispatches.get(values.browserDispatchId);
      return found?.userId === account.userId ? ok({ dispatch: told(found) }) : notFound('dispatch');
    },
  });
}
