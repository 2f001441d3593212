/** What the assistant can use: on the shelves of the tool store, in one conversation, and in long tasks. */
import {
  agentKernelDirectoryRoutes,
  capabilityCatalogRoutes,
  LONG_TASK_TOOL_IDS,
  toolStoreRoutes,
} from '../../../core-contracts/mcp/capabilityRoutes.ts';
import { kernelToolRoutes } from '../../../core-contracts/mcp/skillRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { look } from './reaching.ts';
import { skillsOffFor, switchSkill } from './skills.ts';

const LONG_TASK_TOOLS: Readonly<Record<(typeof LONG_TASK_TOOL_IDS)[number], string>> = {
  'web.read_public': 'Reads public web pages while it works on by itself',
  'skill.run': 'Runs skills while it works on by itself',
  'mcp.call': 'Uses connectors while it works on by itself',
  'device.request_action': 'Asks your computers to do something while it works on by itself',
};
const CORE_TOOLS = [
  ['web.search', 'Search the web', 'Finds pages for what you ask'],
  ['files.read', 'Read files', 'Reads the files that you give it'],
  ['image.make', 'Make pictures', 'Draws what you describe'],
] as const;
const ENGINES = [
  ['office', 'Word, Excel and PowerPoint', 310],
  ['ebook', 'E-books', 90],
  ['ocr', 'Text in scans', 140],
] as const;

export function toolHandlers(core: Core) {
  const { accounts, records, connectors, clock } = core;
  const policies = records.listed<{ enabled: string[]; revision: number }>('long-task-tools');
  const engines = records.listed<{ installed: string[] }>('file-engines');
  const userTools = records.listed<JsonRecord & { userId: string; userToolId: string }>('user-tools');
  const policyOf = ({ userId }: Account) => policies.get(userId) ?? { enabled: ['web.read_public'], revision: 0 };
  const enginesOf = ({ userId }: Account) => engines.get(userId)?.installed ?? ['office'];
  const toolsOf = ({ userId }: Account) => userTools.all().filter(one => one.userId === userId);

  const kernel = serve(agentKernelDirectoryRoutes, accounts.signedIn, {
    directory({ account }) {
      const { enabled, revision } = policyOf(account);
      const tools = LONG_TASK_TOOL_IDS.map(toolId => ({
        toolId,
        description: LONG_TASK_TOOLS[toolId],
        domain: 'assistant',
        riskLevel: 'medium',
        permissionClass: 'user_opt_in',
        enabled: enabled.includes(toolId),
        revision,
      }));
      return ok({
        directory: {
          type: 'agent_kernel.directory.v1',
          contextId: account.contextId,
          product: 'veskbrell',
          skills: [],
          tools,
          mcpEndpoints: [],
        },
      });
    },
    tool({ account, values: { longTaskToolId: toolId }, body }) {
      const { enabled, revision } = policyOf(account);
      const others = enabled.filter(one => one !== toolId);
      const next = body['enabled'] === true ? [...others, toolId] : others;
      policies.put(account.userId, { enabled: next, revision: revision + 1 });
      return ok();
    },
  });

  const store = serve(toolStoreRoutes, accounts.signedIn, {
    list({ account, values: { view = 'standard', q = '' } }) {
      const off = skillsOffFor(core, account.userId);
      const entry = (type: string, id: string, title: string, description: string, shelf: string) => ({
        type,
        id,
        title,
        description,
        shelf,
        pinned: false,
        advanced: type === 'core_tool',
        enabled: !off.includes(id),
      });
      const entries = [
        entry('skill', 'letters', 'Letters', 'Writes letters in the tone that fits', 'writing'),
        entry('skill', 'tables-and-charts', 'Tables and charts', 'Makes tables and charts of numbers', 'writing'),
        ...connectors
          .of(account)
          .filter(({ lifecycle }) => lifecycle === 'active')
          .map(({ endpointId, config }) =>
            entry('mcp_endpoint', endpointId, config.displayName, 'A connector of yours', 'connectors'),
          ),
        ...(view === 'advanced'
          ? CORE_TOOLS.map(([id, title, description]) => entry('core_tool', id, title, description, 'core'))
          : []),
      ].filter(one => `${one.title} ${one.description}`.toLowerCase().includes(q.toLowerCase()));
      return ok({
        toolStore: {
          type: 'tool_store.directory.v1',
          contextId: account.contextId,
          product: 'veskbrell',
          view,
          shelves: [...new Set(entries.map(({ shelf }) => shelf))],
          entries,
        },
      });
    },
    health: ({ account }) =>
      ok({
        toolStoreHealth: {
          type: 'tool_store.health.v1',
          contextId: account.contextId,
          product: 'veskbrell',
          mcp: [],
          catalog: {
            type: 'tool_store.catalog_health.v1',
            status: 'ready',
            schema: 'v1',
            generatedAt: iso(clock.now()),
            ageSeconds: 0,
            totalSkills: 2,
            parseFailures: 0,
          },
          bodyPack: {
            type: 'tool_store.body_pack_health.v1',
            status: 'ready',
            skillCount: 2,
            bodyCount: 2,
            blobCount: 2,
            shardCount: 1,
            fileCount: 2,
            missing: 0,
            packedBytes: 4_096,
          },
        },
      }),
  });

  const ofChat = serve(kernelToolRoutes, accounts.signedIn, {
    catalog: ({ account }) =>
      ok({
        tools: [
          ...CORE_TOOLS.map(([name, title, description]) => ({ name, title, description, available: true })),
          ...connectors.of(account).map(connector => {
            const { serverId, displayName } = connector.config;
            const available = connectors.grantFor(connector) !== null && connector.lifecycle === 'active';
            const reason = available ? null : 'not_granted';
            return {
              name: `mcp.${serverId}`,
              title: displayName,
              description: 'A connector of yours',
              available,
              reason,
            };
          }),
        ],
      }),
  });

  const catalog = serve(capabilityCatalogRoutes, accounts.signedIn, {
    async endpointAction({ account, values }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      if (!connector) return notFound('connector');
      if (values.mcpEndpointAction === 'test') {
        if (connector.isPlayed) connectors.update(connector, { status: 'ready', detail: {} });
        await look(core, connector);
      } else connectors.update(connector, { lifecycle: values.mcpEndpointAction === 'enable' ? 'active' : 'disabled' });
      return ok();
    },
    skillPolicy({ account, values, body }) {
      switchSkill(core, account.userId, values.capabilityId, body['enabled']);
      return ok();
    },
    fileEngines: ({ account }) =>
      ok({
        engines: ENGINES.map(([pack, title, megabytes]) => ({
          pack,
          title,
          byteLength: megabytes * 1_000_000,
          state: enginesOf(account).includes(pack) ? 'installed' : 'available',
        })),
      }),
    fileEngineInstall({ account, values }) {
      engines.put(account.userId, { installed: [...new Set([...enginesOf(account), values.fileEnginePack])] });
      return ok();
    },
    fileEngine({ account, values }) {
      engines.put(account.userId, { installed: enginesOf(account).filter(one => one !== values.fileEnginePack) });
      return ok();
    },
    toolDocs: () => ok({ tools: CORE_TOOLS.map(([name, title, summary]) => ({ name, title, summary })) }),
    toolDoc({ values: { toolDocName } }) {
      const tool = CORE_TOOLS.find(([name]) => name === toolDocName);
      if (!tool) return notFound('tool');
      const [name, title, summary] = tool;
      return ok({
        tool: {
          name,
          title,
          markdown: `## ${title}\n\n${summary}.\n\n- Works in every chat\n- Asks before it costs anything`,
        },
      });
    },
    userTools: {
      GET: ({ account }) => ok({ tools: toolsOf(account).map(({ userId, ...tool }) => tool) }),
      POST({ account, body }) {
        const made = { ...body, userId: account.userId, userToolId: hex('utool'), enabled: true };
        userTools.put(made.userToolId, made);
        return ok({ userToolId: made.userToolId });
      },
    },
    userTool({ account, values: { userToolId }, method, body }) {
      const held = toolsOf(account).find(one => one.userToolId === userToolId);
      if (!held) return notFound('tool');
      if (method === 'DELETE') userTools.delete(userToolId);
      else userTools.put(userToolId, { ...held, ...body });
      return ok();
    },
  });
  return [...kernel, ...store, ...ofChat, ...catalog];
}
