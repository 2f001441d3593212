/** Routines, work that moves between devices, and companions in browsers: Core keeps them, and the window asks for them here. */
import { createHash } from 'node:crypto';
import {
  desktopRoutineMutationBody,
  desktopRoutinePatchBody,
  normalizeDesktopRoutineRecord,
  type RoutineDraft,
} from '../../core-adapter/tasks/routines.ts';
import { continuityRoutes, routineRoutes } from '../../core-contracts/tasks/relayedRoutes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { coreErrorMessage } from '../../shared/coreErrorBody.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type {
  ContinuityStatusAnswer,
  HandoffAnswer,
  RoutineAnswer,
  RoutineListAnswer,
} from '../../window-contract/requests/routines.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';

export interface RelaysOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  userToken(): string;
  bases: { bff: string; gateway: string };
  deviceId(): string;
  /** At most one a minute, and never a failure of what follows. */
  heartbeat(token: string): Promise<unknown>;
  clock?: Clock;
}

const TIMEOUT_MS = 10_000;
export const CONTINUITY_STATUS_SHARE_MS = 10_000;
const refused = (error: string) => ({ success: false as const, error });
const recordIn = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

export type Relay = ReturnType<typeof createRelays>['relay'];

export function createRelays(options: RelaysOptions) {
  const { fetchJson, userToken, bases, heartbeat, clock = systemClock } = options;

  const send = (token: string, url: string, method: string, body?: unknown) =>
    fetchJson(url, {
      method,
      headers: {
        Accept: 'application/json',
        Authorization: `Bearer ${token}`,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      timeoutMs: TIMEOUT_MS,
      redirect: 'error',
    });

  /** The steps that all of them share. `read` gets the body of an answer that did what was asked. */
  async function relay<T>(
    of: {
      signIn: string;
      failed: string;
      base: keyof RelaysOptions['bases'];
      /** Null where the id is missing. */
      path: string | null;
      missing?: string;
      method?: string;
      body?: unknown;
      isDone(answer: JsonAnswer): boolean;
      /** For what is read again and again. */
      withoutHeartbeat?: boolean;
    },
    read: (body: JsonRecord) => T,
  ): Promise<T | { success: false; error: string; status?: number }> {
    const token = userToken();
    if (token === '') return refused(of.signIn);
    if (of.path === null) return refused(of.missing ?? of.failed);
    try {
      if (!of.withoutHeartbeat) await heartbeat(token).catch(() => {});
      // Whoever has signed out or in meanwhile did not ask.
      if (userToken() !== token) return refused(of.signIn);
      const answer = await send(token, bases[of.base] + of.path, of.method ?? 'GET', of.body);
      if (userToken() !== token) return refused(of.signIn);
      const { data, status } = answer;
      if (of.isDone(answer)) return read(recordIn(data));
      const said = own(recordIn(data), 'error');
      const error = coreErrorMessage(data) ?? (typeof said === 'string' && said ? said : of.failed);
      return { ...refused(error), status };
    } catch (error) {
      return refused(messageOf(error));
    }
  }

  const notRefused = ({ ok, data }: JsonAnswer) => ok && own(recordIn(data), 'ok') !== false;
  const routine = (body: JsonRecord): RoutineAnswer => ({
    success: true,
    routine: normalizeDesktopRoutineRecord(own(body, 'routine') ?? body, clock.now),
  });
  const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const missing = 'routineId is required.';
  const ofCore = { base: 'gateway', isDone: notRefused } as const;

  const saysOk = ({ ok, data }: JsonAnswer) => ok && own(recordIn(data), 'ok') === true;
  const ofBff = { base: 'bff', isDone: saysOk } as const;
  /** `at` is null until the answer is there. */
  let shared: { key: string; at: number | null; answer: Promise<ContinuityStatusAnswer> } | null = null;

  function continuityStatus(): Promise<ContinuityStatusAnswer> {
    const key = createHash('sha256').update(userToken()).digest('hex').slice(0, 16);
    const age = clock.now() - (shared?.at ?? clock.now());
    if (shared?.key === key && age >= 0 && age < CONTINUITY_STATUS_SHARE_MS) return shared.answer;
    const failed = 'Unable to load continuity status';
    const asked = {
      ...ofBff,
      failed,
      signIn: 'Sign in to load continuity status.',
      path: continuityRoutes.status.path(),
    };
    const answer = relay(asked, (status): ContinuityStatusAnswer => ({ success: true, status }));
    const mine = { key, at: null, answer };
    shared = mine;
    void answer.then(({ success }) => {
      // The time counts from the answer, and a failure is asked for again.
      if (shared === mine) shared = success ? { ...mine, at: clock.now() } : null;
    });
    return answer;
  }
  const handoff = (body: JsonRecord): HandoffAnswer => ({
    success: true,
    handoff: own(body, 'handoff'),
    claimed: Boolean(own(body, 'claimed')),
  });
  /** Also where the answer was lost: what was read since may be older than what Core has done. */
  const readAnew = () => {
    shared = null;
  };

  return {
    relay,
    handlers: {
      'routines:list': async (): Promise<RoutineListAnswer> => {
        const asked = { ...ofCore, signIn: 'Sign in to load routines.', failed: 'Routines unavailable.' };
        const answer = await relay({ ...asked, path: routineRoutes.list.path() }, body => {
          const listed = own(body, 'routines') ?? own(body, 'items');
          const routines = Array.isArray(listed) ? listed : [];
          return {
            success: true as const,
            routines: routines.flatMap(one => normalizeDesktopRoutineRecord(one, clock.now) ?? []),
          };
        });
        return answer.success ? answer : { ...answer, routines: [] };
      },
      'routines:create': (_event: unknown, draft: RoutineDraft) =>
        relay(
          {
            ...ofCore,
            signIn: 'Sign in before creating routines.',
            failed: 'Could not create routine.',
            path: routineRoutes.create.path(),
            method: 'POST',
            body: desktopRoutineMutationBody(draft),
          },
          routine,
        ),
      'routines:update': (_event: unknown, id: unknown, patch: RoutineDraft) => {
        const { enabled } = patch;
        const isSwitch = Object.keys(patch).length === 1 && typeof enabled === 'boolean';
        const route = isSwitch ? (enabled ? routineRoutes.resume : routineRoutes.pause) : routineRoutes.routine;
        return relay(
          {
            ...ofCore,
            signIn: 'Sign in before updating routines.',
            failed: 'Could not update routine.',
            missing,
            path: route.pathOrNull({ routineId: trimmed(id) }),
            method: isSwitch ? 'POST' : 'PATCH',
            ...(!isSwitch && { body: desktopRoutinePatchBody(patch) }),
          },
          routine,
        );
      },
      'routines:remove': (_event: unknown, id: unknown) =>
        relay(
          {
            ...ofCore,
            signIn: 'Sign in before deleting routines.',
            failed: 'Could not delete routine.',
            missing,
            path: routineRoutes.routine.pathOrNull({ routineId: trimmed(id) }),
            method: 'DELETE',
          },
          () => ({ success: true as const }),
        ),
      'routines:runNow': (_event: unknown, id: unknown) =>
        relay(
          {
            ...ofCore,
            signIn: 'Sign in before running routines.',
            failed: 'Could not start routine.',
            missing,
            path: routineRoutes.runNow.pathOrNull({ routineId: trimmed(id) }),
            method: 'POST',
          },
          body => ({ success: true as const, run: recordIn(own(body, 'run') ?? body) }),
        ),
      'continuity:getStatus': continuityStatus,
      'continuity:createHandoff': (_event: unknown, payload: JsonRecord) => {
        const body = {
          ...payload,
          originSurface: own(payload, 'originSurface') ?? 'desktop',
          originDeviceId: own(payload, 'originDeviceId') ?? options.deviceId(),
        };
        const asked = { ...ofBff, signIn: 'Sign in before creating a handoff.', failed: 'Unable to create handoff' };
        return relay({ ...asked, path: continuityRoutes.create.path(), method: 'POST', body }, handoff).finally(
          readAnew,
        );
      },
      'continuity:claimHandoff': (_event: unknown, id: unknown, deviceId: unknown) =>
        relay(
          {
            ...ofBff,
            signIn: 'Sign in before claiming a handoff.',
            failed: 'Unable to claim handoff',
            path: continuityRoutes.claim.pathOrNull({ handoffId: trimmed(id) }),
            method: 'POST',
            missing: 'handoffId is required.',
            body: { deviceId: trimmed(deviceId) || options.deviceId() },
          },
          handoff,
        ).finally(readAnew),
    },
  };
}
