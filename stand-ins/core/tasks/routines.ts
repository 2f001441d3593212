/** Routines, and work that was handed over from another device. */
import { continuityRoutes, routineRoutes } from '../../../core-contracts/tasks/relayedRoutes.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

const DAY = 86_400_000;

type Kept = JsonRecord & { id: string; userId: string };

export function routineHandlers({ accounts, records, clock }: Core) {
  const routines = records.listed<Kept>('routines');
  const handoffs = records.listed<Kept>('handoffs');
  const of = (id: string, userId: string) => {
    const found = routines.get(id);
    return found?.userId === userId ? found : null;
  };
  const put = (routine: Kept) => {
    routines.put(routine.id, routine);
    return ok({ routine });
  };
  const change = (id: string, userId: string, changes: JsonRecord) => {
    const found = of(id, userId);
    return found ? put({ ...found, ...changes }) : notFound('routine');
  };
  const nextRunAt = () => iso(clock.now() + DAY);
  return [
    ...serve(routineRoutes, accounts.signedIn, {
      list: ({ account }) => ok({ routines: routines.all().filter(one => one.userId === account.userId) }),
      create: ({ account, body }) =>
        put({
          ...body,
          id: hex('routine'),
          userId: account.userId,
          createdAt: iso(clock.now()),
          nextRunAt: nextRunAt(),
        }),
      routine: {
        PATCH: ({ account, body, values }) => change(values.routineId, account.userId, body),
        DELETE({ account, values }) {
          if (!of(values.routineId, account.userId)) return notFound('routine');
          routines.delete(values.routineId);
          return ok();
        },
      },
      resume: ({ account, values }) =>
        change(values.routineId, account.userId, { enabled: true, state: 'active', nextRunAt: nextRunAt() }),
      pause: ({ account, values }) =>
        change(values.routineId, account.userId, { enabled: false, state: 'paused', nextRunAt: null }),
      runNow({ account, values }) {
        const facts = { lastRunAt: iso(clock.now()), lastRunStatus: 'succeeded' };
        const answer = change(values.routineId, account.userId, facts);
        return answer.status === 200 ? ok({ run: { routineId: values.routineId, status: 'queued' } }) : answer;
      },
    }),
    ...serve(continuityRoutes, accounts.signedIn, {
      status: ({ account }) =>
        ok({ handoffs: handoffs.all().filter(one => one.userId === account.userId && !one['claimedBy']) }),
      create({ account, body }) {
        const handoff = { ...body, id: hex('handoff'), userId: account.userId, createdAt: iso(clock.now()) };
        handoffs.put(handoff.id, handoff);
        return ok({ handoff });
      },
      claim({ account, body, values }) {
        const found = handoffs.get(values.handoffId);
        if (!isRecord(found) || found.userId !== account.userId) return notFound('handoff');
        const handoff = { ...found, claimedBy: body['deviceId'] };
        handoffs.put(found.id, handoff);
        return ok({ handoff, claimed: true });
      },
    }),
  ];
}
