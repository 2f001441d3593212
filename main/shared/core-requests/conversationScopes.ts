/**
 * Requests about a named agent's conversation, and about what was seen in it, go out in that agent's name: Core finds them
 * under no other. Nothing is known here of ordinary conversations, whose requests stay as they are.
 */
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { urlHasOrigin } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { NAMED_AGENT_ID } from '../../../core-contracts/conversation-facts/messages.ts';
import { NAMED_AGENT_HEADER } from '../../../core-contracts/headers.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, readable, record } from '../../../shared/reading/read.ts';
import { like } from '../../../shared/reading/values.ts';
import type { KeyValueStore } from '../stores/keyValueStore.ts';
import type { ConversationScopes } from './chatRequests.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';

export const VESK_CONVERSATION_SCOPE_LIMIT = 16;
export const VESK_OBJECT_SCOPE_LIMIT = 2_048;

const CONVERSATION_ID = /^[A-Za-z0-9._:-]{1,512}$/;
const ORIGIN = '(?:https?://[^/?#]+)?';
const CONVERSATION = new RegExp(`^${ORIGIN}/(?:api|v1|v2/assistant)(?:/chat)?/conversations/([^/?#]+)`);
const OBJECT = new RegExp(
  `^${ORIGIN}/(?:api|v1)/(?:chat/(?:attachments|attachment-uploads|runs)|artifacts|speech/audio)/([^/?#]+)`,
);
const GRANT = new RegExp(`^${ORIGIN}/(?:api|v1)/artifact-delivery/grants(?:/device)?/?(?:[?#]|$)`);
const OBJECT_KEYS: ReadonlySet<string> = new Set(['artifactId', 'attachmentId', 'uploadId', 'runId']);
/** What lies below these belongs to other conversations. */
const FOREIGN_KEYS: ReadonlySet<string> = new Set([
  ...['delegations', 'artifactResults', 'artifactShare', 'origin', 'relayOrigin', 'veskOrigin', 'veskBrief'],
  ...['veskDispatchReport', 'references'],
]);

function* objectsIn(fact: unknown): Generator<string> {
  // Facts may be nested deep: no call for each level.
  const open: unknown[] = [fact];
  while (open.length > 0) {
    const value = open.pop();
    if (Array.isArray(value)) {
      for (const one of value) if (typeof one === 'object') open.push(one);
    } else if (isRecord(value)) {
      for (const [key, member] of Object.entries(value)) {
        if (typeof member === 'string') {
          if (OBJECT_KEYS.has(key)) yield member;
        } else if (!FOREIGN_KEYS.has(key)) open.push(member);
      }
    }
  }
}

const decoded = (text: string | undefined): string => {
  try {
    return decodeURIComponent(text ?? '');
  } catch {
    return '';
  }
};

/** The oldest go first. */
function keep<V>(held: Map<string, V>, key: string, value: V, max: number) {
  held.delete(key);
  held.set(key, value);
  for (const oldest of held.keys()) {
    if (held.size <= max) break;
    held.delete(oldest);
  }
}

/** Where the agents of conversations outlive the process, each account's by itself. */
export interface KeptScopes {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** Empty when nobody is signed in. */
  account(): string;
}
const keyOf = (account: string) => `conversationAgents.${account}`;
const readPairs = readable(record({ conversationId: like(CONVERSATION_ID), veskId: like(NAMED_AGENT_ID) }));

export class VeskConversationScopes implements ConversationScopes {
  #kept: KeptScopes | null = null;
  /** Whose agents are held. */
  #account: string | null = null;
  #held = new Map<string, string>();
  readonly #objects = new Map<string, string>();

  /**
   * From now on the agents are known again after a restart: an open chat is read, and a message that was on its way is
   * sent, before anybody has listed them.
   */
  keepIn(kept: KeptScopes): void {
    this.#kept = kept;
  }
  get #agents(): Map<string, string> {
    const account = this.#kept?.account() ?? '';
    if (account !== this.#account) {
      this.clear();
      this.#account = account;
      const pairs = account === '' ? null : readPairs(this.#kept?.store.get(keyOf(account)));
      this.#held = new Map(pairs?.map(({ conversationId, veskId }) => [conversationId, veskId]));
    }
    return this.#held;
  }

  /** False when one of them is no id. */
  register(conversationId: unknown, veskId: unknown): boolean {
    const isPair =
      typeof conversationId === 'string' &&
      CONVERSATION_ID.test(conversationId) &&
      typeof veskId === 'string' &&
      NAMED_AGENT_ID.test(veskId);
    if (!isPair) return false;
    const agents = this.#agents;
    keep(agents, conversationId, veskId, VESK_CONVERSATION_SCOPE_LIMIT);
    if (this.#account) {
      const pairs = Array.from(agents, ([conversation, agent]) => ({ conversationId: conversation, veskId: agent }));
      this.#kept?.store.set(keyOf(this.#account), pairs);
    }
    return true;
  }
  /** Somebody else is signed in, or nobody. What is kept stays theirs. */
  clear(): void {
    this.#account = null;
    this.#held = new Map();
    this.#objects.clear();
  }

  headersFor = (conversationId: string): Record<string, string> => {
    const agent = this.#agents.get(conversationId);
    return agent === undefined ? {} : { [NAMED_AGENT_HEADER]: agent };
  };
  headersForPath(path: string): Record<string, string> {
    if (this.#agents.size === 0) return {};
    const conversation = CONVERSATION.exec(path);
    if (conversation) return this.headersFor(decoded(conversation[1]));
    const object = OBJECT.exec(path);
    return object ? this.headersFor(this.#objects.get(decoded(object[1])) ?? '') : {};
  }
  headersForRequest(url: string, body: unknown): Record<string, string> {
    if (this.#agents.size === 0) return {};
    if (!GRANT.test(url)) return this.headersForPath(url);
    const asked = typeof body === 'string' ? parsedJson(body) : null;
    for (const id of objectsIn(asked)) {
      const headers = this.headersFor(this.#objects.get(id) ?? '');
      if (NAMED_AGENT_HEADER in headers) return headers;
    }
    return {};
  }

  noteObjects = (conversationId: string, fact: unknown): void => {
    if (!this.#agents.has(conversationId)) return;
    for (const id of objectsIn(fact)) this.noteObject(id, conversationId);
  };
  noteObject(objectId: string, conversationId: string): void {
    if (this.#agents.has(conversationId)) keep(this.#objects, objectId, conversationId, VESK_OBJECT_SCOPE_LIMIT);
  }
}

export const veskConversationScopes = new VeskConversationScopes();

const MARK = Symbol.for('veskbrell.veskScopeFetch');

/** Wraps it once. A header that the caller has set stands. */
export function installVeskScopeFetch(
  target: { fetch: Fetch },
  isTarget: (url: string) => boolean,
  scopes: Pick<VeskConversationScopes, 'headersForRequest'> = veskConversationScopes,
): void {
  const inner = target.fetch;
  if (typeof inner !== 'function' || MARK in inner) return;
  const wrapped: Fetch = (input, init) => {
    const url = typeof input === 'string' ? input : input instanceof URL ? input.href : input.url;
    const extra = isTarget(url) ? Object.entries(scopes.headersForRequest(url, init?.body)) : [];
    if (extra.length === 0) return inner(input, init);
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined));
    const missing = extra.filter(([name]) => !headers.has(name));
    if (missing.length === 0) return inner(input, init);
    for (const [name, value] of missing) headers.set(name, value);
    return inner(input, { ...init, headers });
  };
  target.fetch = Object.assign(wrapped, { [MARK]: true });
}

/** Called once, before the header of the client's contract is added around it. */
export const installDesktopVeskScopes = (
  target: { fetch: Fetch } = globalThis,
  { bff, gateway } = CORE_REQUEST_BASES,
): void => installVeskScopeFetch(target, url => urlHasOrigin(url, bff, gateway));
