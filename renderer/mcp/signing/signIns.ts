/** Who is signed in to the connectors of this computer. No token ever comes here. */
import type { McpConfigListEntryV1, McpServerConfigV1 } from '../../../core-adapter/mcp/serverConfig.ts';
import type { DeviceMcpOAuthStatus } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { connectorCatalog, lookAtConnectors } from '../catalog/catalog.ts';
import { noteKeys } from '../catalog/turn.ts';

const held = createStore<{ status: DeviceMcpOAuthStatus | null }>({ status: null });

export async function lookAtSignIns(): Promise<void> {
  const status = await ask(operationAnswer(api.localRunner.deviceMcpOAuthStatus()));
  if (!isRefusal(status)) held.set({ status });
}

export const useSignIns = (): DeviceMcpOAuthStatus | null => useStore(held, ({ status }) => status);

api.localRunner.onMcpOAuthChanged(async () => {
  await lookAtSignIns();
  const { flows = [] } = held.get().status ?? {};
  // Core hears of it too, and with that whether the connector can be used.
  if (!flows.some(({ phase }) => phase === 'authorizing')) void lookAtConnectors();
});

/** What a request answers that says itself whether it was done. */
export async function plainAnswer<Given extends { ok: true }>(
  request: Promise<Given | { ok: false; code: string }>,
): Promise<Given | Refusal> {
  const answer = await request;
  return answer.ok ? answer : { success: false, code: answer.code, ...('unclear' in answer && { unclear: true }) };
}

export const signIn = (serverId: string, reason: 'first' | 'reauth' | 'step_up' | 'switch_account') =>
  plainAnswer(api.localRunner.mcpOAuthAuthorize(serverId, reason));
export const cancelSignIn = (serverId: string) => plainAnswer(api.localRunner.mcpOAuthCancel(serverId));
export const signOut = (credentialRef: string) => plainAnswer(api.localRunner.mcpOAuthRevoke(credentialRef));

/** Leaves all accounts of a connector, before it goes: nobody could do that later. */
export async function signOutOf({ config }: McpConfigListEntryV1): Promise<{ success: true } | Refusal> {
  const { serverId, executionSite: site, launch } = config;
  if (site.kind !== 'runner' || launch) return { success: true };
  await cancelSignIn(serverId);
  const status = await ask(operationAnswer(api.localRunner.deviceMcpOAuthStatus()));
  if (isRefusal(status)) return status;
  if (status.available && status.unreadable) return { success: false, code: 'keychain_read_failed' };
  for (const account of status.states) {
    const left = account.serverId === serverId && (await signOut(account.credentialRef));
    if (left && isRefusal(left)) return left;
  }
  return { success: true };
}

/** Connectors of this computer whose keys the Runner was given, by the configuration that named them. */
const handed = new Map<string, string>();

function takeBack(serverId: string) {
  handed.delete(serverId);
  void ask(api.localRunner.forgetDeviceMcpCredentials(serverId));
}

/** The Runner can't read the keychain. It gets the keys of each connector that is on, and of no other. */
connectorCatalog.subscribe(() => {
  const { answer } = connectorCatalog.get();
  if (!answer) return;
  const on = new Map(
    answer.list.flatMap(({ entry }) =>
      entry?.lifecycle === 'active' && entry.config.executionSite.kind === 'runner'
        ? [[entry.config.serverId, entry.config] as const]
        : [],
    ),
  );
  for (const serverId of handed.keys()) {
    if (!on.has(serverId)) takeBack(serverId);
  }
  for (const [serverId, config] of on) {
    const names = JSON.stringify([config.configDigest, config.launch?.envRefs, config.headerRefs]);
    if (handed.get(serverId) === names || !names.includes('cred:keychain:')) continue;
    handed.set(serverId, names);
    void handOver(config);
  }
});

async function handOver(config: McpServerConfigV1) {
  const told = await ask(plainAnswer(api.localRunner.enableDeviceMcpCredentials(config)));
  if (isRefusal(told)) return;
  if (noteKeys(told.results)) void lookAtConnectors();
}
