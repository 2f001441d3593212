/** What a connector waits for, and with it the person. */
import type { HandedCredential } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import type { Connector } from './catalog.ts';

/** What it waits for, in the order in which a person has to do it. */
export type Turn = 'signIn' | 'key' | 'choose';

const TROUBLE = /fail|error|unreach|unavail|crash|stopped|offline/; // assumed
export const isTrouble = (status: string | undefined): boolean => TROUBLE.test(status ?? '');
export const isInTrouble = ({ server }: Connector): boolean => isTrouble(server?.state?.status);

/** The Runner has found nothing in the keychain for it. */
const wantsKey = ({ server }: Connector) => server?.state?.detail.reason === 'keychain_credential_missing';
/** A program and what wants a key have no page on which somebody could sign in. */
export const hasSignIn = (connector: Connector): boolean =>
  (connector.entry?.config ?? connector.server)?.transport !== 'stdio' && !wantsKey(connector) && !lacksKey(connector);

/** By the reference of a key that was given: when its connector had last been heard of. It tells more at its next use. */
const given = new Map<string, string | undefined>();
/** References for which the keychain of this computer has no value. */
const absent = new Set<string>();
export function keyGiven(ref: string, connector: Connector | undefined): void {
  given.set(ref, connector?.server?.state?.updatedAt);
  absent.delete(ref);
}
/** Takes what was found when the Runner was to get the keys of a connector; true when that was not known. */
export function noteKeys(results: readonly Pick<HandedCredential, 'credentialRef' | 'outcome'>[]): boolean {
  let isNews = false;
  for (const { credentialRef, outcome } of results) {
    const isMissing = outcome === 'keychain_item_missing';
    if (isMissing === absent.has(credentialRef) || (!isMissing && outcome !== 'granted')) continue;
    isNews = true;
    if (isMissing) absent.add(credentialRef);
    else absent.delete(credentialRef);
  }
  return isNews;
}
/** Which of several it was the Runner does not say. */
export const lacksValue = (connector: Connector, ref: string): boolean =>
  absent.has(ref) || (wantsKey(connector) && given.get(ref) !== connector.server?.state?.updatedAt);
export function lacksKey(connector: Connector): boolean {
  const kept = connector.entry?.credentials.filter(({ store }) => store === 'keychain') ?? [];
  return kept.length === 0 ? wantsKey(connector) : kept.some(({ ref }) => lacksValue(connector, ref));
}

export function turnOf(connector: Connector): Turn | null {
  const { entry, server } = connector;
  if (entry?.lifecycle === 'disabled') return null;
  if (server?.state?.status === 'needs_auth' && (lacksKey(connector) || !wantsKey(connector))) {
    return hasSignIn(connector) ? 'signIn' : 'key';
  }
  if (lacksKey(connector) || entry?.credentials.some(({ configured }) => configured === false)) return 'key';
  // There is nothing to choose from while it can't even be asked.
  const hasNothing = isInTrouble(connector) && server?.state?.detail.tools.length === 0;
  return server && !server.grant && !hasNothing ? 'choose' : null;
}
