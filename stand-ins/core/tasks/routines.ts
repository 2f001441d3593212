/** Routines, and work that was handed over from another device. */
import { continuityRoutes, routineRoutes } from '../../../core-contracts/tasks/relayedRoutes.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

type Kept = JsonRecord & { id: string; userId: string };

/** When it is due: this Core is in the same place as the person. What a cron line says is taken for once a day. */
export function nextRunAfter(now: number, schedule: unknown): string | null {
  const { recurrence, at, dayOfWeek, fireAt } = isRecord(schedule) ? schedule : {};
  if (recurrence === 'once') return Date.parse(String(fireAt)) > now ? iso(Date.parse(String(fireAt))) : null;
  const [hours, minutes] = /^(\d\d?):(\d\d)/.exec(String(at))?.slice(1).map(Number) ?? [];
  const next = new Date(now);
  if (hours !== undefined) next.setHours(hours, minutes, 0, 0);
  const isDay = () => recurrence !== 'weekly' || typeof dayOfWeek !== 'number' || next.getDay() === dayOfWeek % 7;
  while (next.getTime() <= now || !isDay()) next.setDate(next.getDate() + 1);
  return iso(next.getTime());
}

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
    if (!found) return notFound('routine');
    const now = { ...found, ...changes };
    const isDue = now['enabled'] !== false;
    return put({ ...now, nextRunAt: isDue ? nextRunAfter(clock.now(), now['schedule']) : null });
  };
  return [
    ...serve(routineRoutes, accounts.signedIn, {
      list: ({ account }) => ok({ routines: routines.all().filter(one => one.userId === account.userId) }),
      create: ({ account, body }) =>
        put({
          ...body,
          id: hex('routine'),
          userId: account.userId,
          createdAt: iso(clock.now()),
          nextRunAt: nextRunAfter(clock.now(), body['schedule']),
        }),
      routine: {
        PATCH: ({ account, body, values }) => change(values.routineId, account.userId, body),
        DELETE({ account, values }) {
          if (!of(values.routineId, account.userId)) return notFound('routine');
          routines.delete(values.routineId);
          return ok();
        },
      },
      resume: ({ account, values }) => change(values.routineId, account.userId, { enabled: true, state: 'active' }),
      pause: ({ account, values }) => change(values.routineId, account.userId, { enabled: false, state: 'paused' }),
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
