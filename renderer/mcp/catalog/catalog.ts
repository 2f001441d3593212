/** The person's connectors, as Core keeps them: one list for the page, the pane and the mark in the settings. */
import { buildKernelMcpCredentialWrite } from '../../../core-adapter/mcp/configCreate.ts';
import { type KernelMcpDirectoryEntry, readKernelMcpDirectory } from '../../../core-adapter/mcp/directory.ts';
import { kernelMcpPaths, kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import { type McpConfigListEntryV1, readKernelMcpConfigList } from '../../../core-adapter/mcp/serverConfig.ts';
import { capabilityCatalogRoutes } from '../../../core-contracts/mcp/capabilityRoutes.ts';
import { parseKernelMcpOAuthRef } from '../../../core-contracts/mcp/oauthRefs.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { part } from '../../page/answers.ts';
import { dropView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { useSwitches } from '../../page/useSwitches.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { createFollowedAnswer, type LookedAnswer } from './followed.ts';
import { openOne } from './openOne.ts';
import { keyGiven } from './turn.ts';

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

const { endpointAction } = capabilityCatalogRoutes;

/** The id of this computer, for what runs on it. Null until it is registered. */
const computer = createStore<{ nodeId: string | null }>({ nodeId: null });

/** A request about connectors. A path that could not be made is refused here, and never asked. */
export async function askKernel(path: string | null, method = 'GET', body?: unknown) {
  if (path === null) return { success: false as const, code: 'request_invalid' };
  return api.kernelMcp.request(path, { method, ...(body !== undefined && { body }) });
}
export const readKernel = <T>(path: string | null, read: (payload: unknown) => T | null) =>
  part(askKernel(path), ({ payload }) => read(payload));

/** One that serves a single project is asked about for that project: elsewhere Core does not know it. */
export const projectOf = (entry: McpConfigListEntryV1 | null): string | null => {
  const scope = entry?.config.scope;
  return scope?.kind === 'project' ? scope.projectId : null;
};

/** Anybody can have named it, also in a file that came along with a project. */
const nameOf = (given: string, serverId: string) => onOneLine(given).trim() || serverId;

type Directory = NonNullable<ReturnType<typeof readKernelMcpDirectory>>;

/** What Core says of the servers that serve one project each. */
async function askProjects(configs: readonly McpConfigListEntryV1[]) {
  const projects = [...new Set(configs.flatMap(entry => projectOf(entry) ?? []))];
  const answers = await Promise.all(
    projects.map(async project => [project, await readKernel(kernelMcpPaths.servers(project), readKernelMcpDirectory)]),
  );
  return new Map(answers as [string, Directory | Refusal][]);
}

function joined(
  configs: readonly McpConfigListEntryV1[],
  servers: readonly KernelMcpDirectoryEntry[],
  ofProjects: ReadonlyMap<string, Directory | Refusal>,
): Connector[] {
  const rest = new Map(servers.map(server => [server.serverId, server]));
  const known = configs.map(entry => {
    const { serverId, displayName } = entry.config;
    const there = ofProjects.get(projectOf(entry) ?? '');
    const inProject = there && !isRefusal(there) ? there.servers.find(one => one.serverId === serverId) : undefined;
    const server = inProject ?? rest.get(serverId) ?? null;
    rest.delete(serverId);
    return { serverId, name: nameOf(displayName, serverId), entry, server };
  });
  const others = [...rest.values()].map(server => ({
    serverId: server.serverId,
    name: nameOf(server.displayName, server.serverId),
    entry: null,
    server,
  }));
  return [...known, ...others];
}

const catalog = createFollowedAnswer(async (): Promise<LookedAnswer<Connectors>> => {
  const [configs, servers, runner] = await Promise.all([
    readKernel(kernelMcpPaths.configs(), readKernelMcpConfigList),
    readKernel(kernelMcpPaths.servers(), readKernelMcpDirectory),
    ask(api.localRunner.getStatus()),
  ]);
  computer.set({ nodeId: isRefusal(runner) ? null : (runner.device?.nodeId ?? null) });
  const ofProjects = await askProjects(isRefusal(configs) || isRefusal(servers) ? [] : configs.configs);
  const refusals = [configs, servers].filter(isRefusal);
  // One of the two may be switched off: then the other stands alone. A project may be gone.
  const refusal =
    [...refusals, ...[...ofProjects.values()].filter(isRefusal)].find(one => one.status !== 404) ??
    (refusals.length === 2 ? refusals[0]! : null);
  // Half of it never takes the place of what was known whole.
  if (refusals.length === 2 || (refusal && catalog.get().answer)) return { answer: null, refusal };
  const known = isRefusal(configs) ? { configs: [], unreadable: 0 } : configs;
  const told = isRefusal(servers) ? { servers: [], unreadable: 0 } : servers;
  const list = joined(known.configs, told.servers, ofProjects);
  // One that a single list can't show stands there all the same, and one that neither can is one, not two.
  const hidden = Math.max(
    ...[0, known.unreadable - list.filter(({ entry }) => !entry).length],
    told.unreadable - list.filter(({ server }) => !server).length,
  );
  return { answer: { list, hidden }, refusal };
});
api.localRunner.onMcpServerSnapshot(() => void catalog.look());

export const connectorCatalog = catalog;
export const lookAtConnectors = catalog.look;
/** Each change is shown once Core has it. */
export const connectorChange = catalog.changing;
export const useConnectors = catalog.use;
export const useConnector = (serverId: string): Connector | undefined =>
  useStore(catalog, ({ answer }) => answer?.list.find(one => one.serverId === serverId));
export const connectorAt = (endpointId: string): Connector | undefined =>
  catalog.get().answer?.list.find(({ entry }) => entry?.endpointId === endpointId);
export const thisComputer = (): string | null => computer.get().nodeId;
export const useThisComputer = (): string | null => useStore(computer, held => held.nodeId);

export const openConnector = (serverId: string) => openOne('connector', serverId);

const isActive = ({ lifecycle }: McpConfigListEntryV1) => lifecycle === 'active';
/** As it is in a new reading of the list. */
export const entryIn = ({ list }: Connectors, { endpointId }: Pick<McpConfigListEntryV1, 'endpointId'>) =>
  list.find(({ entry }) => entry?.endpointId === endpointId)?.entry ?? null;

const putEnabled = (endpointId: string, enabled: boolean) =>
  askKernel(kernelMcpPaths.configEnabled(endpointId), 'PUT', { enabled });
export const switchConnector = (of: McpConfigListEntryV1, enabled: boolean) =>
  connectorChange(putEnabled(of.endpointId, enabled), now => {
    const entry = entryIn(now, of);
    return entry !== null && isActive(entry) === enabled;
  });
/** By their endpoints. */
export const useConnectorSwitches = () =>
  useSwitches(catalog.use(), {
    read: ({ list }) =>
      Object.fromEntries(list.flatMap(({ entry }) => (entry ? [[entry.endpointId, isActive(entry)]] : []))),
    save: putEnabled,
  });

/** Core connects to one in the cloud, and tells anew how it is. A trial changes nothing: one without an answer has failed. */
export const tryConnector = ({ endpointId: mcpEndpointId }: McpConfigListEntryV1) =>
  connectorChange(
    api.core.capabilityCatalogRequest(endpointAction.path({ mcpEndpointId, mcpEndpointAction: 'test' }), {
      method: 'POST',
    }),
    () => false,
  ); // assumed: both of Core's catalogs give a connector the same id

export async function removeConnector(of: McpConfigListEntryV1) {
  const { endpointId, config, managedInstall } = of;
  const removed = await connectorChange(
    managedInstall
      ? askKernel(kernelMcpRegistryPaths.uninstall(endpointId), 'POST', {})
      : askKernel(kernelMcpPaths.config(endpointId), 'DELETE'),
    now => entryIn(now, of) === null,
  );
  if (!isRefusal(removed)) dropView('connector', config.serverId);
  return removed;
}

/** Keys that somebody has typed or imported. What a sign-in left is renewed and ended by signing in and out. */
export const keysOf = ({ credentials }: McpConfigListEntryV1) =>
  credentials.filter(({ ref }) => parseKernelMcpOAuthRef(ref) === null);

/** Another computer has a keychain of its own, which nobody reaches from here. */
export const isOfAnotherComputer = (
  { config: { executionSite: site } }: McpConfigListEntryV1,
  nodeId: string | null,
): boolean => site.kind === 'runner' && nodeId !== null && site.deviceId !== nodeId;

/** What lies in the keychain of this computer for this connector alone. */
export function keychainRefsOf(entry: McpConfigListEntryV1): string[] {
  if (isOfAnotherComputer(entry, thisComputer())) return [];
  const others = (catalog.get().answer?.list ?? []).flatMap(one =>
    one.entry && one.entry.endpointId !== entry.endpointId ? one.entry.credentials.map(({ ref }) => ref) : [],
  );
  return keysOf(entry).flatMap(({ ref, store }) => (store === 'keychain' && !others.includes(ref) ? [ref] : []));
}

/** The value goes to where its reference says, and is kept nowhere on its way. */
export async function giveKey(endpointId: string, ref: string, value: string): Promise<unknown> {
  if (ref.startsWith('cred:core:')) {
    const body = buildKernelMcpCredentialWrite(value);
    if (!body) return { success: false as const, code: 'mcp_credential_invalid' };
    const isKept = (entry: McpConfigListEntryV1 | null | undefined) =>
      entry?.credentials.some(one => one.ref === ref && one.configured) ?? false;
    // Another value in the place of one looks the same.
    const wasKept = isKept(connectorAt(endpointId)?.entry);
    return connectorChange(askKernel(kernelMcpPaths.configCredential(endpointId, ref), 'PUT', body), now =>
      isKept(entryIn(now, { endpointId })) ? (wasKept ? null : true) : false,
    );
  }
  const kept = await operationAnswer(api.localRunner.storeMcpKeychainValue(ref, value));
  if (isRefusal(kept)) return kept;
  keyGiven(ref, connectorAt(endpointId));
  await lookAtConnectors();
  return { success: true as const };
}
