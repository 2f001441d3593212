/** Which sites the operator of the service allows and denies for the signed-in user. */
import {
  BROWSER_URL_POLICY_CASES_SHA256,
  BROWSER_URL_POLICY_RULES_VERSION,
  DEFAULT_URL_POLICY,
  readOperatorPolicy,
} from '../../core-contracts/browser/browserUrlPolicy.ts';
import type { BrowserCore } from './browserCore.ts';

export interface UrlPolicyAnswer {
  status: number;
  etag: string | null;
  body: unknown;
}
/** Null when nobody is signed in, or Core did not answer. */
export type FetchUrlPolicy = (etag: string | null) => Promise<UrlPolicyAnswer | null>;

const DIGEST_SHOWN = 12;
const ASKS_AGAIN_EVERY_MS = 60_000;

export type OperatorPolicy = ReturnType<typeof createOperatorPolicy>;

export function createOperatorPolicy(core: BrowserCore, fetchUrlPolicy: FetchUrlPolicy) {
  let held: { etag: string | null } | null = null;
  let reading = 0;
  let askedAgainAt = Number.NEGATIVE_INFINITY;

  function forget() {
    held = null;
    askedAgainAt = Number.NEGATIVE_INFINITY;
    core.setPolicy(DEFAULT_URL_POLICY);
  }

  async function read(): Promise<'updated' | 'unchanged' | 'unavailable'> {
    const { account } = core.state;
    if (!account) {
      forget();
      return 'unavailable';
    }
    const answer = await fetchUrlPolicy(held?.etag ?? null).catch(() => null);
    if (core.state.account !== account || !answer) return 'unavailable';
    if (answer.status === 304 && held) return 'unchanged';
    if (answer.status !== 200) return 'unavailable';
    const { policy, rulesVersion, digest } = readOperatorPolicy(answer.body);
    core.setPolicy(policy);
    held = { etag: answer.etag };
    const isNewer =
      (digest !== '' && digest !== BROWSER_URL_POLICY_CASES_SHA256) ||
      (rulesVersion !== '' && rulesVersion !== BROWSER_URL_POLICY_RULES_VERSION);
    if (isNewer) {
      const table = digest.slice(0, DIGEST_SHOWN) || '?';
      core.log.warn(
        `Core browser URL rules were updated (rules ${rulesVersion || '?'}, table ${table}); this client's pinned copy is older (${BROWSER_URL_POLICY_RULES_VERSION}). Using the pinned rules with Core's operator lists.`,
      );
    }
    return 'updated';
  }

  async function refresh() {
    reading++;
    try {
      return await read();
    } finally {
      reading--;
    }
  }

  return {
    forget,
    refresh,
    /** What the operator forbids would else stay open until the next sign-in. */
    async refreshIfMissing() {
      const { clock, state } = core;
      if (held || reading > 0 || !state.account || clock.now() - askedAgainAt < ASKS_AGAIN_EVERY_MS) return;
      askedAgainAt = clock.now();
      await refresh();
    },
  };
}
