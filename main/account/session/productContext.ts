/** Core's description of the signed-in session, kept fresh, and what the window hears of the session. */
import { httpStepError } from '../../../core-adapter/account/signInFailureCode.ts';
import { type UserRecord, withoutTokens } from '../../../core-adapter/account/userRecord.ts';
import type { coreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import {
  type ProductContext,
  parseVeskBrellProductContextResponse,
  sameProductContextBinding,
} from '../../../core-adapter/core-access/productContext.ts';
import {
  EMPTY_PRODUCT_CONTEXT_FACTS,
  type ProductContextFacts,
  readVeskBrellProductContextFacts,
} from '../../../core-adapter/core-access/productContextFacts.ts';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { retryAfterOf } from '../../shared/core-requests/userRequests.ts';
import type { ProductContextRefreshGate } from './productContextGate.ts';
import type { AccountSession } from './session.ts';

const TIMEOUT_MS = 10_000;

export interface ProductContextOptions {
  session: AccountSession;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
  lifetime: { generation: number };
  gate: ProductContextRefreshGate;
  cooldown: Pick<typeof coreUserCooldown, 'remainingMs'>;
  /** Shown and not minimised. */
  windowVisible(): boolean;
  /** Lets go of what was held of runs and tasks under the identity before. */
  forgetRunsAndTasks(): void;
  refreshVaultWatchers(): void;
  sendToRenderer(channel: 'auth:updated', payload: unknown): void;
}

export type ProductContextHolder = ReturnType<typeof createProductContext>;

/** No token reaches the window, whoever passes one. */
export function buildAuthRendererPayload(
  user: UserRecord | null,
  extras: object = {},
  facts: ProductContextFacts = EMPTY_PRODUCT_CONTEXT_FACTS,
): Record<string, unknown> {
  const told = withoutTokens(extras);
  const context = Object.hasOwn(told, 'productContext') && !Object.hasOwn(told, 'productContextFacts');
  return {
    user,
    ...told,
    ...(context && { productContextFacts: told['productContext'] ? facts : EMPTY_PRODUCT_CONTEXT_FACTS }),
  };
}

export function createProductContext(options: ProductContextOptions) {
  const { session, fetchJson, bffBaseUrl, lifetime, gate, cooldown, forgetRunsAndTasks, refreshVaultWatchers } =
    options;
  let current: ProductContext | null = null;
  let facts = EMPTY_PRODUCT_CONTEXT_FACTS;
  let validator: { token: string; etag: string } | null = null;
  let inFlight: { token: string; answer: Promise<ProductContext> } | null = null;
  let newestRequest = 0;
  /** What the window last heard of itself. */
  let announced: { context: ProductContext | null; facts: ProductContextFacts | null } = { context: null, facts: null };

  /** Reads it now. Whoever asks while the same token's read is under way gets its answer. */
  function refreshProductContext(token: string): Promise<ProductContext> {
    if (inFlight?.token === token) return inFlight.answer;
    // It would make the read of the account that is signed in by now a stale one.
    if (!session.holds(token)) return Promise.reject(stale());
    const read = { token, answer: refreshProductContextNow(token) };
    inFlight = read;
    const settled = () => {
      if (inFlight === read) inFlight = null;
    };
    read.answer.then(settled, settled);
    return read.answer;
  }

  async function refreshProductContextNow(token: string): Promise<ProductContext> {
    const request = ++newestRequest;
    const matters = () => request === newestRequest && session.holds(token);
    gate.noteAttempt();
    const cached = current;
    const etag = cached && validator?.token === token ? validator.etag : null;
    const answer = await ask(token, etag);
    const { ok, status, data, headers } = answer;
    if (status === 304 && etag !== null && cached) {
      gate.noteSuccess();
      if (!matters()) throw stale();
      return cached;
    }
    if (!ok) {
      gate.noteFailure({ status, retryAfterMs: parseRetryAfterMs(retryAfterOf(answer)) });
      const message = coreErrorMessage(data) ?? `ProductContext unavailable (HTTP ${status})`;
      throw httpStepError(message, status, isRecord(data) ? own(data, 'code') : undefined);
    }
    gate.noteSuccess();
    const context = parseVeskBrellProductContextResponse(data);
    if (!matters()) throw stale();
    facts = readVeskBrellProductContextFacts(data);
    const newEtag = productContextEtag(headers?.get('etag'));
    validator = newEtag === null ? null : { token, etag: newEtag };
    // The first context after a start takes over what was begun without one: there is no identity before it.
    if (current && !sameProductContextBinding(current, context)) {
      lifetime.generation += 1;
      forgetRunsAndTasks();
    }
    current = context;
    refreshVaultWatchers();
    return context;
  }

  async function ask(token: string, etag: string | null): Promise<JsonAnswer> {
    try {
      return await fetchJson(bffBaseUrl + accountRoutes.productContext.path(), {
        headers: {
          Accept: 'application/json',
          Authorization: `Bearer ${token}`,
          ...(etag !== null && { 'If-None-Match': etag }),
        },
        timeoutMs: TIMEOUT_MS,
        allowNonJson: etag !== null,
      });
    } catch (error) {
      gate.noteFailure();
      throw error;
    }
  }

  /** Every poll of the window comes here. The gate lets few of them through to Core. */
  function refreshProductContextInBackground(token: string): void {
    const visible = options.windowVisible();
    if (!gate.due({ visible, hasContext: current !== null, coolDownMs: cooldown.remainingMs() })) return;
    refreshProductContext(token).then(announceProductContext, () => {});
  }

  /** The network is back. Without a context this computer does nothing for Core, so it is not waited for. */
  function networkRecovered(): void {
    gate.noteRecovery();
    const token = session.token();
    if (!current && token !== '') refreshProductContextInBackground(token);
  }

  /** Tells the window, if it has not heard of this context and these facts. */
  function announceProductContext(): void {
    // A sign-in tells of itself once it is complete. The window would go in, and out again where that fails.
    if (!current || session.token() === '' || session.signInInFlight) return;
    if (!productContextChanged(announced.context, current) && !productContextChanged(announced.facts, facts)) return;
    announced = { context: current, facts };
    tellWindow(session.user(), { productContext: current });
  }

  function tellWindow(user: UserRecord | null, extras?: object): void {
    options.sendToRenderer('auth:updated', buildAuthRendererPayload(user, extras, facts));
  }

  function clearProductContext(): void {
    gate.reset();
    announced = { context: null, facts: null };
    facts = EMPTY_PRODUCT_CONTEXT_FACTS;
    validator = null;
    newestRequest++;
    lifetime.generation += 1;
    current = null;
    forgetRunsAndTasks();
    refreshVaultWatchers();
  }

  return {
    /** Null when signed out, or not read yet. */
    currentProductContext: () => current,
    productContextFacts: () => facts,
    refreshProductContext,
    refreshProductContextInBackground,
    networkRecovered,
    announceProductContext,
    /** Sends `auth:updated`. */
    tellWindow,
    /** Forgets all of it; a read under way changes nothing any more. */
    clearProductContext,
  };
}

const stale = () => new Error('ProductContext response is stale');

/** Whether two values differ in anything that the window shows or binds to. */
export function productContextChanged(previous: unknown, next: unknown): boolean {
  try {
    return JSON.stringify(previous ?? null) !== JSON.stringify(next ?? null);
  } catch {
    return true;
  }
}

/** A weak tag is as good as a strong one: the context is compared by what it says. */
const productContextEtag = (header: string | null | undefined): string | null =>
  header && /^(?:W\/)?"[!#-~]{1,256}"$/.test(header) ? header : null;
