import { type Fetch, installClientContractFetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { urlHasOrigin } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';

/** Called once, before anything sends: then every request to Core carries its headers, whichever module makes it. */
export function installDesktopClientContractHeader(
  target: { fetch: Fetch } = globalThis,
  { bff, gateway } = CORE_REQUEST_BASES,
): void {
  installClientContractFetch(target, url => urlHasOrigin(url, bff, gateway));
}
