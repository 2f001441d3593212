/** What the window asks about credentials of this computer's connectors, and what the Runner asks about their tokens. */
import { mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { hostRequestIdOf } from '../../core-contracts/runner/hostRequest.ts';
import { exact, ifReads, own } from '../../shared/reading/read.ts';
import { any, is, object } from '../../shared/reading/values.ts';
import { hostError } from '../runner/connection/hostError.ts';
import { call } from '../runner/connection/operation.ts';
import type { HostRequestAnswer } from '../runner/requests/hostRequests.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import type { AccountKeychains } from './credentials/accountKeychains.ts';
import { type AccountsFile, NOBODY, ofEachAccount } from './credentials/accountsFile.ts';
import {
  type CredentialRegistrarOptions,
  createJsonFileDeviceMcpCredentialStore,
  DeviceMcpCredentialRegistrar,
  deviceMcpCredentialsOf,
} from './credentials/credentialRegistrar.ts';
import { type ImportCredentialDeps, storeDeviceMcpImportCredentials } from './credentials/importCredentials.ts';
import type { DeviceKeychain } from './credentials/keychain.ts';
import type { DeviceMcpOAuthHost } from './deviceOAuthHost.ts';

export interface ConnectorSignInOptions {
  oauth: DeviceMcpOAuthHost;
  keychains: AccountKeychains;
  /** Which credentials the connectors of each account name. */
  servers: AccountsFile;
  registrar: Omit<CredentialRegistrarOptions, 'keychain' | 'store'>;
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
  const { oauth, keychains, servers, registrar, coreConfigs, importFrom, isStopping } = options;
  const { account } = keychains;

  const registrarOf = ofEachAccount(
    whose =>
      new DeviceMcpCredentialRegistrar({
        ...registrar,
        keychain: keychains.of(whose),
        store: createJsonFileDeviceMcpCredentialStore(servers, whose),
        /** The Runner works for whoever is signed in. */
        async grant(request) {
          if (account() !== whose) throw hostError('account_changed');
          return registrar.grant(request);
        },
      }),
  );
  /** Null while nobody is signed in. */
  function currentRegistrar(): DeviceMcpCredentialRegistrar | null {
    const whose = account();
    return whose === null ? null : registrarOf(whose);
  }

  /** That of whoever is signed in now, and it stays theirs. Null while nobody is. */
  function currentKeychain(): Pick<DeviceKeychain, 'available' | 'write' | 'remove'> | null {
    const whose = account();
    if (whose === null) return null;
    const { available, remove, write } = keychains.of(whose);
    return {
      available,
      remove,
      async write(reference, value) {
        await write(reference, value);
        void registrarOf(whose)
          .valueStored(reference)
          .catch(() => {});
      },
    };
  }

  /** Never answers a token: the Runner gets that as a grant. */
  const answerMcpOAuthRefresh: HostRequestAnswer = async params => {
    const requestId = hostRequestIdOf(params);
    if (requestId === null) return null;
    const asked = readRefreshRequest(params);
    if (!asked) return { requestId, ok: false, code: 'app_invalid_input' };
    if (!oauth.available() || isStopping()) return { requestId, ok: false, code: 'app_source_unavailable' };
    return { requestId, ok: true, result: await oauth.handleRefreshRequest(asked.args) };
  };

  /** Takes everybody's. The keychain can't be listed: once this is done nobody knows what of it lies there. */
  async function allDataClearing(): Promise<void> {
    if (!keychains.available()) return;
    const here = account();
    const rows = await coreConfigs().catch(() => []);
    // Of a connector that is off, and of what was stored before accounts were told apart, Core alone may know.
    const listed = rows.flatMap(row => deviceMcpCredentialsOf(own(object(row) ?? {}, 'config'))?.credentials ?? []);
    const removals = [...new Set([NOBODY, ...keychains.accounts(), ...servers.accounts()])].flatMap(whose => {
      const { names, remove } = keychains.of(whose);
      const known = whose === here || whose === NOBODY ? listed.map(({ credentialRef }) => credentialRef) : [];
      return [...new Set([...registrarOf(whose).forgetAll(), ...names(), ...known])].map(remove);
    });
    const done = await Promise.allSettled([oauth.forgetAll(), ...removals]);
    const failed = done.find(one => one.status === 'rejected');
    if (failed) throw failed.reason;
  }

  return {
    answerMcpOAuthRefresh,
    allDataClearing,
    keychain: currentKeychain,
    /** A connector of this computer says that it lacks a credential, or has it again. */
    noteServerState: async (state: Parameters<DeviceMcpCredentialRegistrar['onServerState']>[0]) =>
      currentRegistrar()?.onServerState(state),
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
      'localRunner:enableDeviceMcpCredentials': async (config: unknown) =>
        currentRegistrar()?.enableServer(config) ?? { ok: false as const, code: 'not_signed_in' },
      'localRunner:forgetDeviceMcpCredentials'(serverId: string) {
        if (mcpServerId(serverId) !== undefined) currentRegistrar()?.forgetServer(serverId);
        return { ok: true as const };
      },
      'localRunner:storeMcpImportCredentials': (tasks: unknown) =>
        call(async () => {
          const keychain = currentKeychain();
          const keychainWrite = keychain?.available() ? keychain.write : null;
          const whose = account();
          /** What one person imports goes into nobody else's connectors. */
          const coreWrite: ImportCredentialDeps['coreWrite'] = async (...value) =>
            account() === whose ? importFrom.coreWrite(...value) : { ok: false, code: 'account_changed' };
          return { results: await storeDeviceMcpImportCredentials(tasks, { ...importFrom, keychainWrite, coreWrite }) };
        }, 'mcp_import_credentials_failed'),
    }),
  };
}
