/** The directory of connectors, and the installation of those that are programs. */
import { mcpInstallRoutes, mcpRegistryRoutes } from '../../../core-contracts/mcp/kernelRoutes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { configOf, INSTALL_MS } from './connectors.ts';
import { draftIdOf, offerOf, serverIdOf } from './importRoutes.ts';
import { playedBy, sha256 } from './offeredTools.ts';
import { BROKEN_ROWS, REGISTRY_SERVERS } from './registryServers.ts';

interface Install {
  userId: string;
  installId: string;
  serverId: string;
  npm: { name: string; version: string };
  registryName: string | null;
  endpointId: string | null;
  doneAt: number;
}

const PAGE = 20;

const serverOf = (row: JsonRecord) => row['server'] as JsonRecord & { name: string; title: string };
const idOf = (name: string) => name.replace(/^@/, '').replace(/[^A-Za-z0-9_.-]+/g, '-');

export function registryHandlers({ accounts, connectors, importScans, records, clock }: Core) {
  const installs = records.listed<Install>('mcp-installs');

  /** The program that a request means, and the plan for it. The same request has the same plan. */
  function planOf(body: JsonRecord) {
    const { source, nodeId, scope, egress, bin, env } = body;
    const registry = own(source as JsonRecord, 'registry');
    const typed = own(source as JsonRecord, 'npm');
    const row = isRecord(registry) && REGISTRY_SERVERS.find(one => serverOf(one).name === registry['name']);
    const imported = own(source as JsonRecord, 'importDraft');
    const draft =
      isRecord(imported) &&
      importScans.get(String(nodeId))?.drafts.find(one => draftIdOf(String(nodeId), one) === imported['draftId']);
    const [listed] = row ? ((serverOf(row)['packages'] ?? []) as JsonRecord[]) : [];
    const wanted = listed ? { ...listed, name: listed['identifier'] } : draft ? offerOf(draft)?.npm : typed;
    if (!isRecord(wanted)) return null;
    const npm = { name: String(wanted['name']), version: String(wanted['version'] ?? '1.0.0') };
    const plan = {
      npm: { ...npm, integrity: `sha512-${sha256(npm).slice(0, 40)}` },
      nodeId,
      scope,
      egress: egress ?? { mode: 'denied' },
      bin: bin ?? null,
      displayName: row ? serverOf(row).title : draft ? draft.name : npm.name,
      command: bin ?? idOf(npm.name),
      depCount: 14,
      envNames: isRecord(env) ? Object.keys(env) : [],
    };
    const registryName = row ? serverOf(row).name : null;
    const serverId = draft ? serverIdOf(draft) : idOf(npm.name);
    return { npm, registryName, serverId, plan: { ...plan, planDigest: sha256({ plan, env }) } };
  }
  const stateOf = ({ doneAt }: Install) => (clock.now() < doneAt ? 'installing' : 'installed');

  const registry = serve(mcpRegistryRoutes, accounts.signedIn, {
    servers({ values: { q = '', cursor = '0' } }) {
      const found = REGISTRY_SERVERS.filter(row =>
        JSON.stringify(serverOf(row)).toLowerCase().includes(q.toLowerCase()),
      );
      const from = Number(cursor);
      const next = from + PAGE < found.length ? String(from + PAGE) : null;
      return ok({
        servers: [...found.slice(from, from + PAGE), ...(from === 0 && q === '' ? BROKEN_ROWS : [])],
        nextCursor: next,
      });
    },
    detail({ values }) {
      const row = REGISTRY_SERVERS.find(one => serverOf(one).name === values.mcpRegistryName);
      return row ? ok({ server: row }) : notFound('server');
    },
    status: () =>
      ok({ status: { lastSuccessAt: iso(clock.now()), entries: REGISTRY_SERVERS.length }, managedInstall: true }),
    sync: () => ok({ result: { ran: true, stored: REGISTRY_SERVERS.length, done: true } }),
    clientSupport: () =>
      ok({ support: { handshake: ['2025-11-25', '2025-06-18', '2025-03-26'], legacySse: '2024-11-05' } }),
  });

  const managed = serve(mcpInstallRoutes, accounts.signedIn, {
    plan({ body }) {
      const made = planOf(body);
      if (!made) return notFound('package');
      // Some packages bring several programs along.
      if (made.npm.name.endsWith('-suite') && !made.plan.bin) {
        const details = { refusal: 'bin_ambiguous', bins: ['reader', 'writer'] };
        return refuse(409, 'mcp_install_refused', 'Name the program to start.', { details });
      }
      return ok({ plan: made.plan });
    },
    install({ account, body: { planDigest, confirmation, ...asked } }) {
      const made = planOf(asked);
      if (!made) return notFound('package');
      if (planDigest !== made.plan.planDigest) {
        const details = { refusal: 'plan_changed', plan: made.plan };
        return refuse(409, 'mcp_install_plan_changed', 'The plan has changed.', { details });
      }
      const { npm, registryName, serverId, plan } = made;
      if (connectors.byServer(account, serverId)) {
        return refuse(409, 'mcp_install_refused', 'It is there already.', { details: { refusal: 'already_exists' } });
      }
      const config = configOf({
        serverId,
        displayName: plan.displayName,
        transport: 'stdio',
        scope: plan.scope,
        egress: plan.egress,
        executionSite: { kind: 'runner', deviceId: String(plan.nodeId) },
        launch: { command: plan.command, args: [], cwd: null, envRefs: {} },
      });
      const installId = hex('mcp_install');
      const { endpointId } = connectors.add(account.userId, config, {
        ...playedBy(serverId),
        managed: { installId, state: 'installed', npm, latestVersion: null },
      });
      const doneAt = clock.now() + INSTALL_MS;
      installs.put(installId, { userId: account.userId, installId, serverId, npm, registryName, endpointId, doneAt });
      return ok({ state: 'installing', installId, plan });
    },
    installs: ({ account }) =>
      ok({
        installs: installs
          .all()
          .filter(({ userId }) => userId === account.userId)
          .map(({ userId, doneAt, ...install }) => ({
            ...install,
            state: stateOf({ userId, doneAt, ...install }),
            failureCode: null,
            record: null,
          })),
      }),
    uninstall({ account, values }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      const install = installs.all().find(one => one.endpointId === values.mcpEndpointId);
      if (!connector || !install) return notFound('installation');
      installs.delete(install.installId);
      connectors.remove(connector);
      return ok();
    },
    runtimeSettings({ account, values, body }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      if (!connector) return notFound('configuration');
      const { v, configDigest, ...config } = connector.config;
      connectors.update(connector, { config: configOf({ ...config, ...body } as never) });
      return ok();
    },
  });
  return [...registry, ...managed];
}
