/** What the window asks about credentials of this computer's connectors, and what the Runner asks about their tokens. */
import { mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { isMcpOAuthKeychainItem } from '../../core-contracts/mcp/oauthRefs.ts';
import { hostRequestIdOf } from '../../core-contracts/runner/hostRequest.ts';
import { exact, ifReads, own } from '../../shared/reading/read.ts';
import { any, is, object } from '../../shared/reading/values.ts';
import { hostError } from '../runner/connection/hostError.ts';
import { call } from '../runner/connection/operation.ts';
import type { HostRequestAnswer } from '../runner/requests/hostRequests.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { type DeviceMcpCredentialRegistrar, deviceMcpCredentialsOf } from './credentials/credentialRegistrar.ts';
import { type ImportCredentialDeps, storeDeviceMcpImportCredentials } from './credentials/importCredentials.ts';
import type { DeviceKeychain } from './credentials/keychain.ts';
import type { DeviceMcpOAuthHost } from './deviceOAuthHost.ts';

/** By hand and by import go only credentials that a person has: what a sign-in left belongs to the sign-in alone. */
export function keychainForPeople(
  keychain: DeviceKeychain,
  stored: (reference: string) => Promise<void>,
): Pick<DeviceKeychain, 'available' | 'write' | 'remove'> {
  const check = (reference: string) => {
    if (isMcpOAuthKeychainItem(reference)) throw hostError('keychain_reference_invalid');
  };
  return {
    available: keychain.available,
    async write(reference, value) {
      check(reference);
      await keychain.write(reference, value);
      void stored(reference).catch(() => {});
    },
    async remove(reference) {
      check(reference);
      await keychain.remove(reference);
    },
  };
}

export interface ConnectorSignInOptions {
  oauth: DeviceMcpOAuthHost;
  registrar: DeviceMcpCredentialRegistrar;
  keychain: Pick<DeviceKeychain, 'available' | 'write' | 'remove'>;
  coreConfigs(): Promise<readonly unknown[]>;
  importFrom: Omit<ImportCredentialDeps, 'keychainWrite'>;
  isStopping(): boolean;
}

const readRefreshRequest = exact({
  requestId: any,
  kind: is('mcp.oauthRefresh'),
  args: exact({ serverId: ifReads(any), credentialRef: ifReads(any) }),
});

export function openConnectorSignIn(options: ConnectorSignInOptions) {
  const { oauth, registrar, keychain, coreConfigs, importFrom, isStopping } = options;
  /** Never answers a token: the Runner gets that as a grant. */
  const answerMcpOAuthRefresh: HostRequestAnswer = async params => {
    const requestId = hostRequestIdOf(params);
    if (requestId === null) return null;
    const asked = readRefreshRequest(params);
    if (!asked) return { requestId, ok: false, code: 'app_invalid_input' };
    if (!oauth.available() || isStopping()) return { requestId, ok: false, code: 'app_source_unavailable' };
    return { requestId, ok: true, result: await oauth.handleRefreshRequest(asked.args) };
  };

  /** The keychain can't be listed: once the account is gone nobody knows what of it lies there. */
  async function allDataClearing(): Promise<void> {
    if (!keychain.available()) return;
    const rows = await coreConfigs().catch(() => []);
    // Those of a connector that is off are known to Core alone.
    const listed = rows.flatMap(row => deviceMcpCredentialsOf(own(object(row) ?? {}, 'config'))?.credentials ?? []);
    const refs = new Set([...registrar.forgetAll(), ...listed.map(({ credentialRef }) => credentialRef)]);
    const done = await Promise.allSettled([oauth.forgetAll(), ...[...refs].map(keychain.remove)]);
    const failed = done.find(one => one.status === 'rejected');
    if (failed) throw failed.reason;
  }

  return {
    answerMcpOAuthRefresh,
    allDataClearing,
    handlers: withoutEvent({
      'localRunner:mcpOAuthAuthorize': (serverId: string, reason: string) =>
        oauth.authorize(serverId, reason || 'first'),
      'localRunner:mcpOAuthCancel': (serverId: string) => oauth.cancel(serverId),
      'localRunner:mcpOAuthRevoke': (credentialRef: string) => oauth.revoke(credentialRef),
      'localRunner:deviceMcpOAuthStatus': () =>
        call(() => {
          oauth.reportSoon();
          return oauth.status();
        }, 'device_mcp_oauth_failed'),
      'localRunner:enableDeviceMcpCredentials': (config: unknown) => registrar.enableServer(config),
      'localRunner:forgetDeviceMcpCredentials'(serverId: string) {
        if (mcpServerId(serverId) !== undefined) registrar.forgetServer(serverId);
        return { ok: true as const };
      },
      'localRunner:storeMcpImportCredentials': (tasks: unknown) =>
        call(async () => {
          const keychainWrite = keychain.available() ? keychain.write : null;
          return { results: await storeDeviceMcpImportCredentials(tasks, { ...importFrom, keychainWrite }) };
        }, 'mcp_import_credentials_failed'),
    }),
  };
}
