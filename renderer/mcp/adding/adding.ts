/** What a person types becomes a connector. */
import {
  buildKernelMcpConfigCreate,
  kernelMcpConfigCreateRefusalOf,
  readKernelMcpConfigCreateResult,
  wordsOfCommand,
} from '../../../core-adapter/mcp/configCreate.ts';
import { kernelMcpPaths } from '../../../core-adapter/mcp/paths.ts';
import { mcpHostIsLocal } from '../../../core-contracts/mcp/forms.ts';
import { doneOnce } from '../../page/answers.ts';
import { markPlace } from '../../page/markPlace.ts';
import { dropView } from '../../page/openView.ts';
import { isRefusal, type Refusal } from '../../state/bridge.ts';
import { askKernel, connectorCatalog, lookAtConnectors, openConnector, thisComputer } from '../catalog/catalog.ts';

/** Core names a server by an id of letters and digits. It is made of the name, and differs from all others. */
function serverIdFor(name: string): string {
  const plain = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 60);
  const taken = new Set(connectorCatalog.get().answer?.list.map(({ serverId }) => serverId));
  const first = plain || 'connector';
  for (let at = 1; ; at++) {
    const id = at === 1 ? first : `${first}-${at}`;
    if (!taken.has(id)) return id;
  }
}

export type TypedConnector =
  // The transport is as a directory names it. Without one the address tells it.
  | { kind: 'web'; name: string; address: string; transport?: string }
  | { kind: 'program'; name: string; command: string; folder: string };

export const isOldTransport = (transport: string): boolean => /(?:^|[_-])sse$/.test(transport);

/** Many leave out how an address begins. */
function wholeAddress(typed: string): string {
  if (typed.includes('://')) return typed;
  const secure = `https://${typed}`;
  return URL.canParse(secure) && mcpHostIsLocal(new URL(secure).hostname) ? `http://${typed}` : secure;
}

function serverOf(typed: TypedConnector, nodeId: string | null): Record<string, unknown> {
  if (typed.kind === 'program') {
    const [command = '', ...args] = wordsOfCommand(typed.command);
    return { kind: 'local_command', nodeId, command, args, cwd: typed.folder.trim() };
  }
  const url = wholeAddress(typed.address.trim());
  const { hostname, pathname } = URL.canParse(url) ? new URL(url) : new URL('none:');
  // What only this computer reaches runs from here.
  const isHere = mcpHostIsLocal(hostname);
  // Servers of the older kind have this ending by custom.
  const isOld = typed.transport ? isOldTransport(typed.transport) : pathname.endsWith('/sse');
  const transport = isOld ? 'legacy_sse' : 'streamable_http';
  return { kind: 'remote_url', url, transport, site: isHere ? 'runner' : 'cloud', nodeId: isHere ? nodeId : null };
}

/** Whether the person is still where they pressed a button: another page of a view counts as well. */
export function markButton(): () => boolean {
  const isStillHere = markPlace();
  const pressed = document.activeElement;
  return () => isStillHere() && pressed?.isConnected !== false;
}

/** Opens the new connector, on which the person then chooses what it may do. Who went on meanwhile finds it in the list. */
export async function showNew(serverId: string, from: string, isStillHere: () => boolean): Promise<void> {
  await lookAtConnectors();
  if (!isStillHere()) return;
  openConnector(serverId);
  dropView(from, null);
}

/** Gives the id under which Core has the new connector. */
async function addConnector(typed: TypedConnector): Promise<{ serverId: string } | Refusal> {
  const serverId = serverIdFor(typed.name);
  const body = buildKernelMcpConfigCreate({
    serverId,
    displayName: typed.name.trim(),
    scope: { kind: 'user' },
    server: serverOf(typed, thisComputer()),
  });
  if (!body) return { success: false, code: 'config_invalid' };
  const answer = await doneOnce<Awaited<ReturnType<typeof askKernel>>, { serverId: string }>(
    ['connector', typed],
    () => askKernel(kernelMcpPaths.createConfig(), 'POST', body),
    async () => {
      const now = await connectorCatalog.lookWhole();
      // Its id was free just now.
      const isThere = now?.list.some(one => one.serverId === serverId) ?? null;
      return isThere && { serverId };
    },
  );
  if ('serverId' in answer) return answer;
  const payload = 'payload' in answer ? answer.payload : null;
  if (!isRefusal(answer)) return { serverId: readKernelMcpConfigCreateResult(payload)?.config.serverId ?? serverId };
  const refusal = kernelMcpConfigCreateRefusalOf(payload);
  return { ...answer, success: false, ...(refusal && { code: refusal }) };
}

/** Adds it and shows it. */
export async function addAndShow(typed: TypedConnector, from: string) {
  const isStillHere = markButton();
  const added = await addConnector(typed);
  if (!isRefusal(added)) await showNew(added.serverId, from, isStillHere);
  return added;
}
