/**
 * What the assistant can use, and what of it the person has switched.
 * `readEngine`, `readUserTool`, `readDoc` and `readChatTool` are assumed.
 */
import { type AgentKernelDirectory, createAgentKernelClient } from '../../../core-adapter/mcp/agentKernelClient.ts';
import { kernelMcpPlainText } from '../../../core-adapter/mcp/forms.ts';
import { createToolStoreClient, type ToolStoreQuery } from '../../../core-adapter/mcp/toolStore.ts';
import { isLongTaskToolId, capabilityCatalogRoutes as routes } from '../../../core-contracts/mcp/capabilityRoutes.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, or, orNull, own, type Reader, readable, record } from '../../../shared/reading/read.ts';
import { bool, code, int, text } from '../../../shared/reading/values.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { part } from '../../page/answers.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';
import { createFollowedAnswer, lookedAnswer } from '../catalog/followed.ts';
import { skillCatalog } from '../skills/skills.ts';

/** Carries a refusal through a client that only knows answers. */
class Refused extends Error {
  readonly refusal: Refusal;
  constructor(refusal: Refusal) {
    super(refusal.error ?? refusal.code ?? 'refused');
    this.refusal = refusal;
  }
}
async function payloadOf(request: Promise<IpcAnswer>): Promise<unknown> {
  const answer = await ask(request);
  if (isRefusal(answer)) throw new Refused(answer);
  return (answer as IpcAnswer).payload;
}
async function told<T>(work: Promise<T>): Promise<T | Refusal> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof Refused) return error.refusal;
    return { success: false, code: 'answer_unreadable', error: error instanceof Error ? error.message : String(error) };
  }
}

const context = () => session.get().productContext ?? null;
const kernel = createAgentKernelClient({
  transport: (path, init) =>
    payloadOf(
      api.core.agentKernelToolPolicyRequest(
        path,
        init ? { method: init.method, body: parsedJson(init.body) } : undefined,
      ),
    ),
  context,
  basePath: '/v1/agent-kernel',
});

/** The switches of long tasks. */
export const longTaskTools = createFollowedAnswer<AgentKernelDirectory>(async () =>
  lookedAnswer(await told(kernel.directory())),
);
export const switchTool = (toolId: string, enabled: boolean) => told(kernel.setToolPolicy(toolId, enabled));
export const switchesOf = ({ tools }: AgentKernelDirectory) => tools.filter(({ toolId }) => isLongTaskToolId(toolId));

function store() {
  const now = context();
  if (!now) throw new Refused({ success: false, code: 'context_unavailable' });
  return createToolStoreClient(path => payloadOf(api.core.capabilityFetchJson(path)), now);
}
export const toolStoreList = (query: ToolStoreQuery) => told((async () => store().list(query))());
/** Whether what the store shows is all there is. */
export async function isStoreWhole(): Promise<boolean> {
  const health = await told((async () => store().health())());
  return isRefusal(health) || (health.catalog.status === 'ready' && health.bodyPack.status === 'ready');
}

const catalog = (path: string, init?: { method: string; body?: unknown }) =>
  api.core.capabilityCatalogRequest(path, init);
const listOf =
  <T>(key: string, row: Reader<T>) =>
  ({ payload }: { payload?: unknown }) =>
    isRecord(payload) ? readable(row)(own(payload, key)) : null;
const shown =
  (max: number): Reader<string> =>
  value =>
    kernelMcpPlainText(value, max) ?? undefined;

export async function switchStoreSkill(capabilityId: string, enabled: boolean) {
  const answer = await catalog(routes.skillPolicy.path({ capabilityId }), { method: 'PUT', body: { enabled } }); // assumed
  // The person's own list of skills may show it too.
  void skillCatalog.look();
  return answer;
}

const readEngine = record({
  pack: text(64),
  title: orNull(shown(200)),
  byteLength: orNull(int(0)),
  state: or(code(64), 'available'),
});
export const fileEngines = () => part(catalog(routes.fileEngines.path()), listOf('engines', readEngine));
export const installEngine = (fileEnginePack: string) =>
  catalog(routes.fileEngineInstall.path({ fileEnginePack }), { method: 'POST' });
export const removeEngine = (fileEnginePack: string) =>
  catalog(routes.fileEngine.path({ fileEnginePack }), { method: 'DELETE' });

const readUserTool = record({
  userToolId: text(64),
  name: text(128),
  title: orNull(shown(200)),
  description: orNull(shown(1_000)),
  enabled: or(bool, true),
});
export const userTools = () => part(catalog(routes.userTools.path()), listOf('tools', readUserTool));
export const switchUserTool = (userToolId: string, enabled: boolean) =>
  catalog(routes.userTool.path({ userToolId }), { method: 'PATCH', body: { enabled } });
export const removeUserTool = (userToolId: string) =>
  catalog(routes.userTool.path({ userToolId }), { method: 'DELETE' });

const readDoc = record({ title: orNull(shown(200)), markdown: text(200_000) });
export async function toolDoc(toolDocName: string) {
  const path = routes.toolDoc.pathOrNull({ toolDocName });
  if (path === null) return { success: false, status: 404 } as Refusal;
  return part(catalog(path), ({ payload }) => (isRecord(payload) ? readDoc(own(payload, 'tool')) : null));
}

const readChatTool = record({
  name: text(512),
  title: orNull(shown(200)),
  description: orNull(shown(1_000)),
  available: or(bool, true),
  reason: orNull(code(120)),
});
export const toolsOfChat = (conversationId: string) =>
  part(api.core.kernelToolCatalogRequest(conversationId), listOf('tools', readChatTool));
