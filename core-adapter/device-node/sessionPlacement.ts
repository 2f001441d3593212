/**
 * The requests of the session area. Whoever asks names an operation and its arguments, never a path. The window's main
 * process and the web build send the same ones.
 */
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { PLACEMENT } from '../../core-contracts/conversations/values.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { cursor } from '../../core-contracts/queryForms.ts';
import type { AnyRoute, Method } from '../../core-contracts/routes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own, type Reader, where } from '../../shared/reading/read.ts';
import { bool, int, like, oneOf } from '../../shared/reading/values.ts';

export const SESSION_PLACEMENT_CHANNEL = 'sessionPlacement:request';

export interface SessionPlacementRequest {
  method: Method;
  /** With its query, ready to follow the BFF's address. */
  path: string;
  body?: JsonRecord;
}

/** Answered as it is: the window reads these three itself. */
export interface SessionPlacementAnswer {
  ok: boolean;
  /** 0 when no answer came. */
  status: number;
  data: unknown;
}

export class SessionPlacementInputError extends Error {
  override readonly name = 'SessionPlacementInputError';
  readonly code = 'session_placement_request_invalid';
}

const readConversationId = where(like(/^[A-Za-z0-9_.:-]{1,128}$/), id => id !== '.' && id !== '..');
const readQueueId = like(ID_FORMS.queueId);

/** One argument after the other, so that the first bad one is named. */
function argumentsOf(args: JsonRecord) {
  const needed = <T>(name: string, read: Reader<T>): T => {
    const value = read(own(args, name));
    if (value === undefined) throw new SessionPlacementInputError(`${name} is invalid.`);
    return value;
  };
  return {
    needed,
    given: <T>(name: string, read: Reader<T>) => (own(args, name) === undefined ? undefined : needed(name, read)),
    conversation: () => ({ conversationId: needed('conversationId', readConversationId) }),
    queued: () => ({
      conversationId: needed('conversationId', readConversationId),
      queueId: needed('queueId', readQueueId),
    }),
  };
}

type Operation = (args: ReturnType<typeof argumentsOf>) => SessionPlacementRequest;

/** The ids stand in it as they are: their forms hold nothing that would have to be escaped. */
const pathOf = ({ template }: AnyRoute, ids: Readonly<Record<string, string>>): string =>
  template.replace(/:(\w+)/g, (_, name: string) => ids[name]!);

const { groups, list, deviceQueue, deviceQueueClaim, deviceQueueEntry, metadata, lastSeen, carryOver } =
  conversationRoutes;

const operations = {
  'groups.get': () => ({ method: 'GET', path: groups.path() }),
  'conversations.list': ({ needed, given }) => {
    const placement = needed('placement', like(PLACEMENT));
    const limit = given('limit', int(1, 100));
    return { method: 'GET', path: list.path({ placement, limit, before: given('before', like(cursor)) }) };
  },
  'queue.list': ({ conversation }) => ({ method: 'GET', path: pathOf(deviceQueue, conversation()) }),
  'queue.claim': ({ queued }) => ({ method: 'POST', path: pathOf(deviceQueueClaim, queued()) }),
  'queue.delete': ({ queued }) => ({ method: 'DELETE', path: pathOf(deviceQueueEntry, queued()) }),
  'view.pin': ({ needed, conversation }) => {
    const pinned = needed('pinned', bool);
    return { method: 'PATCH', path: pathOf(metadata, conversation()), body: { pinned } };
  },
  'view.seen': ({ conversation }) => ({ method: 'PUT', path: pathOf(lastSeen, conversation()), body: {} }),
  'carry.over': ({ needed, conversation }) => {
    const language = needed('language', oneOf(['zh', 'en']));
    return { method: 'POST', path: pathOf(carryOver, conversation()), body: { language } };
  },
} satisfies Record<string, Operation>;

export type SessionPlacementOp = keyof typeof operations;
export const SESSION_PLACEMENT_OPS = Object.freeze(Object.keys(operations)) as readonly SessionPlacementOp[];

/** Throws `SessionPlacementInputError` for an unknown operation and for arguments that are not its own. */
export function buildSessionPlacementRequest(op: unknown, args?: unknown): SessionPlacementRequest {
  const given = args ?? {};
  if (!isRecord(given)) throw new SessionPlacementInputError('Arguments must be an object.');
  const operation = SESSION_PLACEMENT_OPS.find(name => name === op);
  if (!operation) throw new SessionPlacementInputError('Unknown session placement operation.');
  return (operations[operation] as Operation)(argumentsOf(given));
}

export interface SessionPlacementOptions {
  /** Empty when nobody is signed in. */
  token(): string | null | undefined;
  /** Of the BFF. */
  baseUrl: string;
  fetchJson(
    url: string,
    options: {
      method: string;
      headers: Record<string, string>;
      body?: string;
      timeoutMs: number;
      allowNonJson: boolean;
    },
  ): Promise<SessionPlacementAnswer>;
}

const TIMEOUT_MS = 15_000;

export function createSessionPlacementHandler({ token, baseUrl, fetchJson }: SessionPlacementOptions) {
  const refused = (status: number, code: string, message?: string): SessionPlacementAnswer => ({
    ok: false,
    status,
    data: { ok: false, code, ...(message !== undefined && { message }) },
  });

  return async (op: unknown, args?: unknown): Promise<SessionPlacementAnswer> => {
    let request: SessionPlacementRequest;
    try {
      request = buildSessionPlacementRequest(op, args);
    } catch (error) {
      if (error instanceof SessionPlacementInputError) return refused(400, error.code, error.message);
      throw error;
    }
    const userToken = token();
    if (!userToken) return refused(401, 'session_placement_auth_required');
    const { method, path, body } = request;
    try {
      const { ok, status, data } = await fetchJson(baseUrl + path, {
        method,
        headers: {
          Accept: 'application/json',
          Authorization: `Bearer ${userToken}`,
          ...(body && { 'Content-Type': 'application/json' }),
        },
        ...(body && { body: JSON.stringify(body) }),
        timeoutMs: TIMEOUT_MS,
        allowNonJson: true,
      });
      return { ok, status, data };
    } catch (error) {
      return refused(0, 'session_placement_unreachable', messageOf(error));
    }
  };
}
