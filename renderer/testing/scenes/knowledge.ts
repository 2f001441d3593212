import type { VeskAreaOp } from '../../../core-adapter/knowledge/agentArea.ts';
import type { VeskSpaceOp } from '../../../core-adapter/knowledge/agentSpaces.ts';
import type { KnowledgeFoundationOp } from '../../../core-adapter/knowledge/foundation.ts';
import type { ToldPersonalTask } from '../../../core-adapter/knowledge/personalTasks.ts';
import { KNOWLEDGE_SOURCE_KINDS } from '../../../core-contracts/knowledge/sources.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene } from '../scenes.ts';

const hex = '1'.repeat(32);
const OWN = `personal_agent_${hex}`;
const GARDENER = `personal_agent_${'2'.repeat(32)}`;
const PAGE = `knowledge_source_${hex}`;
const at = '2026-03-04T10:00:00Z';
const uuid = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;

function answers(language: Language): FakeAnswers {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const club = say('The club meets every second Thursday.', '俱乐部每两周的周四聚会。');
  const memories = [club, say('Letters: short, and no “hereby”.', '信要写得简短。')].map((content, n) => ({
    id: uuid(n),
    content,
    kind: n === 0 ? 'project' : 'preference',
    status: 'active',
    revision: 1,
  }));
  const waiting = { ...memories[0], id: uuid(9), content: say('You sleep well on trains.', '你在火车上睡得很好。') };
  const agent = { revision: 1, unread: 0 };
  const agents = [
    { ...agent, id: OWN, name: 'Vesk', isDefault: true },
    {
      ...agent,
      id: GARDENER,
      name: say('Gardener', '园丁'),
      accent: 'teal',
      conversationId: 'c3',
      unread: 2,
      title: say('Beds, seeds and the greenhouse', '苗床、种子和温室'),
    },
  ];
  const area: Partial<Record<VeskAreaOp | VeskSpaceOp, object>> = {
    'agents.list': { agents },
    'appearance.get': { style: 'brelling' },
    'space.contactPreferences': { preferences: { enabled: true } },
    'space.decisions': {
      decisions: [
        {
          id: 'd1',
          question: say('Order 40 seed potatoes for €18?', '花 18 欧元订 40 个种薯？'),
          revision: 1,
          risk: say('They can’t be sent back.', '不能退货。'),
          takesText: true,
          actions: [
            { action: 'accept', label: say('Order', '订购') },
            { action: 'reject', label: say('Don’t', '不用') },
          ],
        },
      ],
    },
    'contacts.list': {
      contacts: [
        {
          id: `vesk_contact_${hex}`,
          revision: 1,
          createdAt: at,
          text: say('Frost tonight: cover the tomatoes.', '今晚有霜冻：请盖好番茄。'),
        },
      ],
    },
    'space.delegations': {
      delegations: [
        { id: 'g1', title: say('Compare three greenhouses', '比较三种温室'), status: 'running', updatedAt: at },
        { id: 'g2', title: say('Ask the neighbour for compost', '向邻居要堆肥'), status: 'needs_user', updatedAt: at },
      ],
    },
    'space.memories': { memories },
    'space.routines': { routines: [{ id: 'r1', name: say('Water the seedlings', '给幼苗浇水'), nextRunAt: at }] },
    'space.home': { watches: [{ watchId: 'w1', conversationId: 'c1' }] },
    'space.sources': {
      sources: [{ id: 's1', revision: 1, repository: 'club/greenhouse', mode: 'observe' }],
      intakePaused: false,
    },
    'space.runFollowUps': {},
    'intentTemplates.get': {
      revision: 1,
      templates: [
        {
          id: 't1',
          origin: 'system',
          title: say('What to sow now', '现在种什么'),
          prompt: say('What can I sow this week?', '这周可以播种什么？'),
        },
      ],
    },
  };
  const node = (n: number, kind: string, label: string) => ({
    nodeId: `kg_node_${String(n).padStart(32, '0')}`,
    kind,
    ref: `x${n}`,
    label,
  });
  const nodes = [
    node(0, 'knowledge_source', say('The club', '俱乐部')),
    node(1, 'memory', club),
    node(2, 'note', 'Statutes.md'),
    node(3, 'conversation', say('Invitation to the summer party', '夏日聚会的邀请')),
    node(4, 'project', say('The new boathouse', '新船库')),
    node(5, 'note', 'Members.md'),
  ];
  const edges = nodes.slice(1, 5).map(({ nodeId }) => ({ from: nodes[0]!.nodeId, to: nodeId }));
  const content = say(
    '# The club\n\nIt meets every **second Thursday**.\n\n- Bring the statutes.\n',
    '# 俱乐部\n\n每两周的**周四**聚会。\n\n- 请带上章程。\n',
  );
  const foundation: Partial<Record<KnowledgeFoundationOp, object>> = {
    overview: { counts: { memories: 42, notes: 318, pages: 1 } },
    'wiki.list': { pages: [{ pageId: PAGE, title: say('The club', '俱乐部') }] },
    'wiki.health': { issues: [{ message: say('Nothing says where the club meets.', '没有写明俱乐部在哪里聚会。') }] },
    'wiki.page': { page: { content } },
    'wiki.versions': { versions: [2, 1].map(version => ({ version, createdAt: at })) },
    'wiki.diff': { diff: ' # The club\n \n-It meets every Thursday.\n+It meets every second Thursday.' },
    'graph.neighborhood': {
      focusNodeId: nodes[0]!.nodeId,
      nodes,
      edges: [...edges, { from: nodes[2]!.nodeId, to: nodes[5]!.nodeId }],
    },
  };
  const task: ToldPersonalTask = {
    binding: {
      schema: 'personal-task-v1',
      id: `personal_task_${hex}`,
      agentId: OWN,
      contextId: `context_${hex}`,
      conversationId: 'c2',
      projectId: null,
      goalDigest: hex + hex,
      disposition: 'tracking',
      revision: 1,
      runLinks: [{ assistantRunId: 'r1' }],
      createdAt: at,
      updatedAt: at,
    },
    goalText: say('Find a venue for sixty people', '找一个能容纳六十人的场地'),
    status: 'executing',
  };
  const profile = {
    schema: 'personal-assistant-v1' as const,
    id: OWN,
    contextId: `context_${hex}`,
    product: 'veskbrell' as const,
    name: 'Vesk',
    lifecycle: 'enabled' as const,
    revision: 1,
    createdAt: at,
    updatedAt: at,
  };
  const kinds = Object.fromEntries(KNOWLEDGE_SOURCE_KINDS.map(kind => [kind, kind !== 'url']));
  return {
    'assistantMemory:list': input => ({
      success: true,
      memories: input?.['status'] === 'active' ? memories : [waiting],
    }),
    'assistantMemory:settings': () => ({
      success: true,
      settings: { recallEnabled: true, autoCandidatesEnabled: false },
    }),
    'personalAssistant:profile': () => ({ success: true, profile }),
    'personalAssistant:tasks': () => ({ success: true, tasks: [task], more: false }),
    'knowledgeVault:list': () => ({ success: true, result: [] }),
    'knowledgeBase:sources': () => ({
      success: true,
      sources: [{ sourceId: PAGE, title: say('Statutes', '章程'), kind: 'text', state: 'ready', chunkId: 'a.0' }],
    }),
    'knowledgeBase:settings': () => ({ success: true, settings: { sourceKinds: kinds } }),
    'knowledgeFoundation:call': operation => {
      const data = foundation[operation as KnowledgeFoundationOp];
      return data ? { ok: true, status: 200, data } : { ok: false, status: 404, code: 'http_404', message: '' };
    },
    'veskArea:scope': () => true,
    'veskArea:request': operation => {
      const data = area[operation];
      return { ok: data !== undefined, status: data ? 200 : 404, data: data ?? null };
    },
  };
}

const place = (id: string, of: string | null, pane?: readonly [kind: string, ref: object]) => ({
  'place.lena': { route: { page: 'place', id, at: of }, conversationId: null },
  ...(pane && {
    'pane.lena': [
      [`place:${id}`, { tabs: [{ id: pane[0], kind: pane[0], ref: pane[1] }], shown: 0, isOpen: true, wish: 560 }],
    ],
  }),
});
const scene = (kept: Scene['kept'], steps: Scene['steps'] = []): Scene => ({
  isSignedIn: true,
  answers,
  steps,
  ...(kept && { kept }),
});

export const knowledgeScenes: Record<string, Scene> = {
  'knowledge-page': scene(place('knowledge', null)),
  'knowledge-end': scene(place('knowledge', null), [{ click: '.PlacePage-column > :last-child .Card-words' }]),
  'knowledge-memory': scene(place('knowledge', null), [{ click: '.Knowledge-head > .Button' }]),
  'knowledge-wiki': scene(place('knowledge', null, ['wiki', { pageId: PAGE, title: 'The club' }]), [
    { click: '.VaultView .Rows > li:last-child [aria-expanded]' },
  ]),
  'knowledge-graph': scene(place('knowledge', null, ['graph', { focus: `knowledge_source:${PAGE}` }])),
  'knowledge-agent': scene(place('agents', GARDENER)),
  'knowledge-agent-end': scene(place('agents', GARDENER), [{ click: '.PlacePage-column > :last-child .Card-words' }]),
  'knowledge-own-agent': scene(place('agents', OWN)),
};
