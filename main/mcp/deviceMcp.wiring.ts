import { join } from 'node:path';
import { app, shell } from 'electron';
import type { SecretGrantRequest } from '../../core-contracts/mcp/grants.ts';
import {
  MCP_OAUTH_HOST_FEATURE,
  MCP_OAUTH_HOST_REQUEST_KIND,
  SECRET_GRANT_METHOD,
} from '../../core-contracts/mcp/grants.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../core-contracts/runner/controlRoutes.ts';
import { windowActivityOf } from '../device-node/polling/idlePollPolicy.ts';
import { requireConnection } from '../runner/connection/runnerLink.ts';
import type { OpenLocalRunner } from '../runner/openLocalRunner.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { sweepDrafts } from '../shared/files/privateFiles.ts';
import { logger } from '../shared/platform/logger.ts';
import { accountHome, launchedWith } from '../shared/platform/processEnvironment.ts';
import { desktopSystem, keepsNoCredentials, mainWindow } from '../shared/processWide.wiring.ts';
import { createMcpOAuthAuthorizationOpener } from './cloudOAuthOpener.ts';
import { openConnectorSignIn } from './connectorSignIn.ts';
import { createCoreMcpConfigs } from './coreMcpConfigs.ts';
import { createAccountKeychains } from './credentials/accountKeychains.ts';
import { createServersFile } from './credentials/credentialRegistrar.ts';
import { createSecurityCliKeychain } from './credentials/keychain.ts';
import { createNamesFile } from './credentials/oauthKeychain.ts';
import { type DeviceMcpOptions, openDeviceMcp } from './deviceMcp.ts';
import { DeviceMcpOAuthHost } from './deviceOAuthHost.ts';
import { loadMcpOAuthDesktopLibrary } from './oauthLibrary.ts';

export interface DesktopDeviceMcpHub extends Pick<DeviceMcpOptions, 'emit' | 'deviceNodeId'> {
  runner: Pick<OpenLocalRunner, 'host' | 'services'>;
  userToken(): string;
  /** Names whoever is signed in, as a digest; null while nobody is. */
  account(): string | null;
}

/** Some tokens alone have 8 KiB. The keychain gets long ones in parts. */
const MAX_ENTRY = 64 * 1024;

export function openDesktopDeviceMcp({ runner: { host, services }, userToken, ...hub }: DesktopDeviceMcpHub) {
  const { timings } = host;
  const log = logger.of('mcp');
  const folder = join(app.getPath('userData'), 'mcp');
  sweepDrafts(folder);
  const keychains = createAccountKeychains({
    account: hub.account,
    keychainOf: account =>
      createSecurityCliKeychain({ account, platform: desktopSystem(), isOff: keepsNoCredentials() }),
    keys: createNamesFile(join(folder, 'keys.json')),
    signIns: createNamesFile(join(folder, 'sign-ins.json')),
    maxSignInLength: MAX_ENTRY,
  });
  const configs = createCoreMcpConfigs({
    coreUrl: CORE_REQUEST_BASES.gateway,
    fetchJson,
    userToken,
    timeoutMs: timings.coreRequestTimeoutMs,
  });
  const openExternal = (url: string) => shell.openExternal(url);
  const grant = async (request: SecretGrantRequest) =>
    requireConnection(host).rpc.request(SECRET_GRANT_METHOD, request, { timeoutMs: timings.healthTimeoutMs });
  const shared = { grant, log, deviceId: hub.deviceNodeId, runnerReady: () => host.current() !== null };

  const oauth = new DeviceMcpOAuthHost({
    ...shared,
    openExternal,
    library: loadMcpOAuthDesktopLibrary,
    keychains: keychains.available() ? keychains : null,
    reportToCore: report => services.control('POST', LOCAL_RUNNER_CONTROL_ROUTES.mcpOAuthState.path(), report),
    coreConfigs: configs.coreMcpConfigs,
    windowActivity: () => windowActivityOf(mainWindow()),
    changed: () => hub.emit('localRunner:mcpOAuthChanged', {}),
  });
  const signIn = openConnectorSignIn({
    oauth,
    keychains,
    servers: createServersFile(join(folder, 'credentials.json')),
    registrar: shared,
    isStopping: () => host.isStopping,
    coreConfigs: configs.coreMcpConfigs,
    importFrom: {
      env: launchedWith,
      homeDir: accountHome(),
      coreWrite: configs.coreMcpCredentialPut,
      rootPath: services.records.rootPathOf,
    },
  });
  services.hostRequests.serve(MCP_OAUTH_HOST_REQUEST_KIND, signIn.answerMcpOAuthRefresh, () =>
    oauth.available() ? [MCP_OAUTH_HOST_FEATURE] : [],
  );
  host.onConnected(() => oauth.onRunnerConnected());
  host.onDisconnected(() => oauth.stop());

  const device = openDeviceMcp({
    ...hub,
    ...services,
    link: host,
    timings,
    keychain: signIn.keychain,
    isOwnFolder: rootId => services.records.ownRecord(rootId) !== null,
    log,
    noteServerState: signIn.noteServerState,
  });
  const cloudSignIn = createMcpOAuthAuthorizationOpener({ openExternal });
  return {
    handlers: {
      ...device.handlers,
      ...signIn.handlers,
      'kernelMcp:openOAuthAuthorization': (_event: unknown, flowId: string) => cloudSignIn.open(flowId),
    },
    stop: () => oauth.stop(),
    identityChanged: () => oauth.identityChanged(),
    allDataClearing: signIn.allDataClearing,
    /** For the bridge that hears which sign-ins Core begins. */
    cloudSignIn,
  };
}
