/** What a connector waits for, and with it the person. */
import type { Connector } from './catalog.ts';

/** What it waits for, in the order in which a person has to do it. */
export type Turn = 'signIn' | 'key' | 'choose';

/** The Runner has found nothing in the keychain for it. */
const wantsKey = ({ server }: Connector) => server?.state?.detail.reason === 'keychain_credential_missing';
/** A program and what wants a key have no page on which somebody could sign in. */
export const hasSignIn = (connector: Connector): boolean =>
  (connector.entry?.config ?? connector.server)?.transport !== 'stdio' && !wantsKey(connector);

/** By the reference of a key that was given: when its connector had last been heard of. It tells more at its next use. */
const given = new Map<string, string | undefined>();
export const keyGiven = (ref: string, connector: Connector | undefined): unknown =>
  given.set(ref, connector?.server?.state?.updatedAt);
export function lacksKey(connector: Connector): boolean {
  const { entry, server } = connector;
  const kept = entry?.credentials.filter(({ store }) => store === 'keychain') ?? [];
  const isGiven = kept.length > 0 && kept.every(({ ref }) => given.get(ref) === server?.state?.updatedAt);
  return wantsKey(connector) && !isGiven;
}

export function turnOf(connector: Connector): Turn | null {
  const { entry, server } = connector;
  if (entry?.lifecycle === 'disabled') return null;
  if (server?.state?.status === 'needs_auth' && (lacksKey(connector) || !wantsKey(connector))) {
    return hasSignIn(connector) ? 'signIn' : 'key';
  }
  if (entry?.credentials.some(({ configured }) => configured === false)) return 'key';
  return server && !server.grant ? 'choose' : null;
}
