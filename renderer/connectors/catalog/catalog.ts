/** The person's connectors, as Core keeps them: one list for the page, the pane and the mark in the settings. */
import { type KernelMcpDirectoryEntry, readKernelMcpDirectory } from '../../../core-adapter/mcp/directory.ts';
import { kernelMcpPaths, kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import { type McpConfigListEntryV1, readKernelMcpConfigList } from '../../../core-adapter/mcp/serverConfig.ts';
import { part } from '../../page/answers.ts';
import { dropView, openHome, openView, panes } from '../../page/openView.ts';
import type { Asked } from '../../page/useAnswer.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';

/** What Core says of one connector. It may know a server that no configuration is shown for, and the other way round. */
export interface Connector {
  serverId: string;
  name: string;
  /** Null where it can't be switched or removed here. */
  entry: McpConfigListEntryV1 | null;
  server: KernelMcpDirectoryEntry | null;
}

export interface Connectors {
  list: readonly Connector[];
  /** Those that could not be read. */
  hidden: number;
}

interface State extends Pick<Asked<Connectors>, 'answer' | 'refusal' | 'isAsking'> {
  /** Core has connectors for this account. */
  isThere: boolean;
  /** The id of this computer, for what runs on it. */
  nodeId: string | null;
}

const EMPTY: State = { answer: null, refusal: null, isAsking: false, isThere: false, nodeId: null };
const state = createStore(EMPTY);
const isOff = (refusal: Refusal) => refusal.status === 404;

/** A request about connectors. A path that could not be made is refused here, and never asked. */
export async function askKernel(path: string | null, method = 'GET', body?: unknown) {
  if (path === null) return { success: false as const, code: 'request_invalid' };
  return api.kernelMcp.request(path, { method, ...(body !== undefined && { body }) });
}
export const readKernel = <T>(path: string | null, read: (payload: unknown) => T | null) =>
  part(askKernel(path), ({ payload }) => read(payload));

function joined(configs: readonly McpConfigListEntryV1[], servers: readonly KernelMcpDirectoryEntry[]): Connector[] {
  const rest = new Map(servers.map(server => [server.serverId, server]));
  const known = configs.map(entry => {
    const { serverId, displayName: name } = entry.config;
    const server = rest.get(serverId) ?? null;
    rest.delete(serverId);
    return { serverId, name, entry, server };
  });
  const others = [...rest.values()].map(server => ({
    ...{ serverId: server.serverId, name: server.displayName, entry: null, server },
  }));
  return [...known, ...others];
}

let turn = 0;
export async function lookAtConnectors(): Promise<void> {
  const mine = ++turn;
  state.set(held => ({ ...held, isAsking: true }));
  const [configs, servers, runner] = await Promise.all([
    readKernel(kernelMcpPaths.configs(), readKernelMcpConfigList),
    readKernel(kernelMcpPaths.servers(), readKernelMcpDirectory),
    ask(api.localRunner.getStatus()),
  ]);
  if (mine !== turn) return;
  const nodeId = isRefusal(runner) ? null : (runner.device?.nodeId ?? null);
  const refusals = [configs, servers].filter(isRefusal);
  const refusal = refusals.find(one => !isOff(one)) ?? null;
  if (refusals.length === 2) {
    // Switched off, or not to be had just now: then what was known stays.
    state.set(held => (refusal ? { ...held, refusal, isAsking: false, isThere: true, nodeId } : { ...EMPTY, nodeId }));
    return;
  }
  const known = isRefusal(configs) ? { configs: [], unreadable: 0 } : configs;
  const told = isRefusal(servers) ? { servers: [], unreadable: 0 } : servers;
  const list = joined(known.configs, told.servers);
  // A server that neither list could show is one connector, not two.
  const hidden = Math.max(known.unreadable, told.unreadable);
  state.set({ answer: { list, hidden }, refusal, isAsking: false, isThere: true, nodeId });
}

session.onIdentity(({ phase }) => {
  turn++;
  state.set(EMPTY);
  if (phase === 'signedIn') void lookAtConnectors();
});
api.localRunner.onMcpServerSnapshot(() => void lookAtConnectors());

export const connectorCatalog = { get: state.get, subscribe: state.subscribe };
export const useConnectors = (): Asked<Connectors> => {
  const { answer, refusal, isAsking } = useStore(state, held => held);
  return { answer, refusal, isAsking, again: () => void lookAtConnectors() };
};
/** One tab shows the connector that was chosen last: who looks through them does not collect tabs. */
export function openConnector(serverId: string): void {
  const others = panes.of(openHome()).tabs.filter(({ kind, ref }) => kind === 'connector' && ref !== serverId);
  openView('connector', serverId);
  for (const { ref } of others) dropView('connector', ref);
}

export const useConnector = (serverId: string): Connector | undefined =>
  useStore(state, ({ answer }) => answer?.list.find(one => one.serverId === serverId));
export const useThisComputer = (): string | null => useStore(state, held => held.nodeId);

/** What it waits for, in the order in which a person has to do it. */
export type Turn = 'signIn' | 'key' | 'choose';

export function turnOf({ entry, server }: Connector): Turn | null {
  if (entry?.lifecycle === 'disabled') return null;
  if (server?.state?.status === 'needs_auth') return 'signIn';
  if (entry?.credentials.some(({ configured }) => configured === false)) return 'key';
  return server && !server.grant ? 'choose' : null;
}

const TROUBLE = /fail|error|unreach|unavail|crash|stopped|offline/; // assumed
export const isInTrouble = ({ server }: Connector): boolean => TROUBLE.test(server?.state?.status ?? '');

/** Each change is shown once Core has it: the list is read anew. */
async function changing<T>(request: Promise<T>): Promise<T | Refusal> {
  const answer = await ask(request);
  await lookAtConnectors();
  return answer;
}

export const switchConnector = ({ endpointId }: McpConfigListEntryV1, enabled: boolean) =>
  changing(askKernel(kernelMcpPaths.configEnabled(endpointId), 'PUT', { enabled }));

export async function removeConnector({ endpointId, config, managedInstall }: McpConfigListEntryV1) {
  const removed = await changing(
    managedInstall
      ? askKernel(kernelMcpRegistryPaths.uninstall(endpointId), 'POST', {})
      : askKernel(kernelMcpPaths.config(endpointId), 'DELETE'),
  );
  if (!isRefusal(removed)) dropView('connector', config.serverId);
  return removed;
}

/** The value goes to where its reference says, and is kept nowhere on its way. */
export async function giveKey(entry: McpConfigListEntryV1, ref: string, value: string): Promise<unknown> {
  if (ref.startsWith('cred:core:')) {
    return changing(askKernel(kernelMcpPaths.configCredential(entry.endpointId, ref), 'PUT', { value }));
  }
  const kept = await api.localRunner.storeMcpKeychainValue(ref, value);
  return kept.ok ? changing(Promise.resolve({ success: true as const })) : { success: false as const, code: kept.code };
}
export const changed = changing;
