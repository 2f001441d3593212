import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { UI_COMPONENT_STATE_TYPE } from '../../../core-contracts/ui-components/values.ts';
import type { Core } from '../core.ts';
import type { Run } from '../runs/run.ts';
import { iso } from '../server/accounts.ts';
import { notFound, Reply, serve } from '../server/handlers.ts';
import { runComponents } from './runComponents.ts';

const holds = ({ events }: Run, componentId: string) =>
  [runComponents(events)['uiComponents'] ?? []]
    .flat()
    .some(one => (one as { componentId: string }).componentId === componentId);

/** Keeps what the user ticked in components. */
export const componentHandlers = ({ accounts, runs, clock }: Core) =>
  serve(runRoutes, accounts.signedIn, {
    uiComponentState({ account, method, body, values: { runId, componentId } }) {
      const run = runs.get(runId, account.userId);
      if (!run || !holds(run, componentId)) return notFound('component');
      const held = run.componentStates?.find(one => one['componentId'] === componentId);
      const nothing = { type: UI_COMPONENT_STATE_TYPE, runId, componentId, revision: 0, state: null, byteLength: 0 };
      if (method === 'GET') return new Reply(200, held ?? { ...nothing, updatedAt: null });
      const next = {
        ...{ ...nothing, revision: Number(held?.['revision'] ?? 0) + 1, state: body['state'] },
        ...{ byteLength: Buffer.byteLength(JSON.stringify(body['state'])), updatedAt: iso(clock.now()) },
      };
      runs.keepComponentState(run, next);
      return new Reply(200, next);
    },
  });
