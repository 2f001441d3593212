import {
  type AccountProfile,
  normalizeAccountProfile,
  type UserRecord,
} from '../../../core-adapter/account/userRecord.ts';
import { webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import type { Log } from '../../../shared/log.ts';
import { describeUnknownError } from '../../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { normalizeDesktopDeviceRegistrySnapshot } from '../../shared/platform/deviceRegistryContracts.ts';

export interface AccountProfileOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
  log: Pick<Log, 'warn'>;
}

/** Reads the account to which a token belongs. Null when Core does not say; never throws. */
export function createAccountProfileReader({ fetchJson, bffBaseUrl, log }: AccountProfileOptions) {
  /** The account stands also without it. */
  function readDeviceRegistry(answer: unknown) {
    try {
      return normalizeDesktopDeviceRegistrySnapshot(answer);
    } catch (error) {
      log.warn(`Failed to read the devices of the account: ${describeUnknownError(error)}`);
      return null;
    }
  }

  async function fetchAccountProfile(token: string): Promise<AccountProfile | null> {
    try {
      const { ok, data } = await fetchJson(bffBaseUrl + webAuthRoutes.profile.path(), {
        headers: { Authorization: `Bearer ${token}` },
        timeoutMs: 10_000,
      });
      return ok ? normalizeAccountProfile(data, readDeviceRegistry) : null;
    } catch (error) {
      log.warn(`Failed to hydrate desktop account profile: ${describeUnknownError(error)}`);
      return null;
    }
  }

  async function fetchUserProfile(token: string): Promise<UserRecord | null> {
    const profile = await fetchAccountProfile(token);
    return profile?.ok ? profile.user : null;
  }

  return { fetchAccountProfile, fetchUserProfile };
}
