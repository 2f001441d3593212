/** Connectors that other programs of a computer use: what its Runner told of them, and what a person took over. */
import { mcpConfigurationRoutes } from '../../../core-contracts/mcp/kernelRoutes.ts';
import { isKernelMcpNpmName, MCP_SOURCE_CHANGED, MCP_SOURCE_MISSING } from '../../../core-contracts/mcp/values.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Account } from '../server/accounts.ts';
import { ok, serve } from '../server/handlers.ts';
import { type Connector, type ConnectorConfig, type ConnectorCredential, configOf } from './connectors.ts';
import { sha256 } from './offeredTools.ts';

/** What a Runner has scanned last. */
export interface ImportScan extends JsonRecord {
  scannedAt: string;
  sources: JsonRecord[];
  drafts: Draft[];
}
interface Credential extends JsonRecord {
  target: { kind: 'env' | 'header'; name: string };
}
interface Draft extends JsonRecord {
  source: JsonRecord & { format: string; label: string };
  name: string;
  layer: string;
  transport: string;
  command: string | null;
  args: string[];
  url: string | null;
  literals: Record<string, string>;
  credentials: Credential[];
}
interface Selection {
  draftId: string;
  scope: JsonRecord & { kind: string };
  executionSite: string;
  credentials: Record<string, 'keychain' | 'core' | 'skip'>;
  replace: boolean;
}

/** A package that `npx` would fetch at each start can be installed once instead. */
export function offerOf({ command, args }: Draft) {
  const [spec = '', ...rest] = command === 'npx' ? args.filter(one => one !== '-y') : [];
  const [, name, version = null] = /^(@?[^@]+)(?:@(.+))?$/.exec(spec) ?? [];
  return isKernelMcpNpmName(name) ? { npm: { name, version }, args: rest } : null;
}

const idOf = (value: unknown) => sha256(value).slice(0, 32);
export const serverIdOf = ({ name }: Draft) => name.replace(/[^A-Za-z0-9_.-]+/g, '-');
export const draftIdOf = (nodeId: string, { source, name }: Draft) => `draft_${idOf([nodeId, source.label, name])}`;
const candidateIdOf = ({ target }: Credential) => `candidate_${idOf(target)}`;
const digestOf = (draft: Draft) => sha256([draft.source.label, draft]);
const stateOf = ({ config: { origin } }: Connector, draft: Draft) =>
  !isRecord(origin) || origin['sha256'] === digestOf(draft) ? 'same' : MCP_SOURCE_CHANGED;

/** Compares what a person took over from a computer with what its programs use now. Tells how many have changed. */
export function noteSources({ connectors, importScans }: Core, account: Account, nodeId: string): number {
  const drafts = importScans.get(nodeId)?.drafts ?? [];
  const changed = connectors.of(account).flatMap(connector => {
    if (connector.importedFromNodeId !== nodeId) return [];
    const draft = drafts.find(one => serverIdOf(one) === connector.config.serverId);
    const sourceState = draft ? stateOf(connector, draft) : MCP_SOURCE_MISSING;
    return sourceState === connector.sourceState ? [] : [{ connector, sourceState }];
  });
  for (const { connector, sourceState } of changed) connectors.update(connector, { sourceState });
  return changed.length;
}

const isShell = ({ command }: Draft) => /(?:^|[/\\])(?:ba|z)?sh$/.test(command ?? '');

/** The configuration, with a reference wherever a credential belongs. */
function configFor(
  draft: Draft,
  nodeId: string,
  { scope, isInCloud, refs }: { scope: JsonRecord; isInCloud: boolean; refs: ReadonlyMap<Credential, string> },
): ConnectorConfig {
  const { source, name, transport, command, args, url, literals } = draft;
  const refsOf = (kind: string) =>
    [...refs].filter(([{ target }]) => target.kind === kind).map(([{ target }, ref]) => [target.name, ref] as const);
  const envRefs = {
    ...Object.fromEntries(Object.entries(literals).map(([key, value]) => [key, { kind: 'literal', value }])),
    ...Object.fromEntries(refsOf('env').map(([key, ref]) => [key, { kind: 'credential', ref }])),
  };
  return configOf({
    serverId: serverIdOf(draft),
    displayName: name,
    transport,
    scope,
    origin: { format: source.format, path: source.label, sha256: digestOf(draft) },
    executionSite: isInCloud ? { kind: 'cloud_isolated' } : { kind: 'runner', deviceId: nodeId },
    ...(command === null
      ? { url, headerRefs: Object.fromEntries(refsOf('header')) }
      : { launch: { command, args, cwd: null, envRefs } }),
    ...(transport === 'legacy_sse' && { protocolRange: { min: '2024-11-05', max: '2024-11-05' } }),
  });
}

export function importHandlers({ accounts, connectors, importScans }: Core) {
  return serve(mcpConfigurationRoutes, accounts.signedIn, {
    candidates({ account, values: { nodeId = '' } }) {
      const { scannedAt, sources, drafts } = importScans.get(nodeId) ?? {
        scannedAt: new Date(0).toISOString(),
        sources: [],
        drafts: [],
      };
      const candidates = drafts.map(draft => {
        const { source, name, layer, transport, command, args, url, credentials } = draft;
        const existing = connectors.byServer(account, serverIdOf(draft));
        const isPublic = url?.startsWith('https://') ?? false;
        const config = configFor(draft, nodeId, { scope: { kind: 'user' }, isInCloud: isPublic, refs: new Map() });
        return {
          draftId: draftIdOf(nodeId, draft),
          nodeId,
          source,
          name,
          serverId: serverIdOf(draft),
          layer,
          claudeScope: layer,
          bindingId: draft['bindingId'] ?? null,
          transport,
          enabledInSource: true,
          proposedConfig: isShell(draft) ? null : config,
          notImportable: isShell(draft) ? 'launcher_forbidden' : null,
          defaultExecutionSite: config.executionSite,
          siteChoices: isPublic ? ['runner', 'cloud'] : ['runner'],
          commandLine: command && [command, ...args].join(' '),
          url,
          credentials: credentials.map(one => ({ candidateId: candidateIdOf(one), ...one })),
          warnings: [],
          unsupportedFields: [],
          priority: { role: 'only' },
          existing: existing ? { endpointId: existing.endpointId, state: stateOf(existing, draft) } : null,
          managedInstallOffer: offerOf(draft),
        };
      });
      return ok({ nodeId, scannedAt, sources, candidates });
    },

    importCommit({ account, body }) {
      const nodeId = String(body['nodeId']);
      const drafts = importScans.get(nodeId)?.drafts ?? [];
      const imported: JsonRecord[] = [];
      const refused: JsonRecord[] = [];
      for (const { draftId, scope, executionSite, credentials: stores, replace } of body['selections'] as Selection[]) {
        const draft = drafts.find(one => draftIdOf(nodeId, one) === draftId);
        const existing = draft && connectors.byServer(account, serverIdOf(draft));
        if (!draft || isShell(draft) || (existing && !replace)) {
          refused.push({ draftId, code: draft && existing ? 'already_imported' : 'draft_not_found' });
          continue;
        }
        const refs = new Map<Credential, string>();
        const rows: ConnectorCredential[] = [];
        const credentialTasks: JsonRecord[] = [];
        for (const credential of draft.credentials) {
          const candidateId = candidateIdOf(credential);
          const store = stores[candidateId] ?? 'skip';
          if (store === 'skip') continue;
          const ref = `cred:${store}:mcp.${serverIdOf(draft)}.${credential.target.name}`;
          refs.set(credential, ref);
          rows.push({ ref, target: credential.target, store, configured: store === 'core' ? false : null });
          const { secret, ...task } = credential;
          credentialTasks.push({ candidateId, ref, store, ...task });
        }
        const isInCloud = executionSite === 'cloud' || (executionSite === 'default' && draft.url !== null);
        const config = configFor(draft, nodeId, { scope, isInCloud, refs });
        if (existing) connectors.remove(existing);
        const connector = connectors.add(account.userId, config, {
          layer: scope.kind,
          sourceState: 'same',
          credentials: rows,
          importedFromNodeId: nodeId,
        });
        const { endpointId } = connector;
        imported.push({ draftId, endpointId, config, replaced: Boolean(existing), credentialTasks });
      }
      return ok({ imported, refused });
    },
  });
}
