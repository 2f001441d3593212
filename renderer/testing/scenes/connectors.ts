import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene, Step } from '../scenes.ts';

const at = '2026-05-01T08:00:00Z';
const id = (prefix: string, digit: number) => `${prefix}_${String(digit).repeat(32)}`;
const digest = '0'.repeat(64);
const range = { min: '2024-11-05', max: '2025-06-18' };
const cloud = { kind: 'cloud_isolated' };
const here = { kind: 'runner', deviceId: id('device_node', 1) };
const told = (payload: object) => ({ success: true, status: 200, payload: { ok: true, ...payload } });

interface Made {
  id: string;
  name: string;
  site?: object;
  off?: boolean;
  tools?: number;
  status?: string;
  keys?: boolean;
}
const MADE: readonly Made[] = [
  { id: 'calendar', name: 'Calendar' },
  { id: 'club-archive', name: 'Club archive', site: here, tools: 3 },
  { id: 'bookkeeping', name: 'Bookkeeping', status: 'needs_auth' },
  { id: 'weather', name: 'Weather station with a name that does not want to end anywhere soon', off: true, keys: true },
  { id: 'library', name: 'City library', status: 'failed', tools: 1 },
];

const configs = MADE.map(({ id: serverId, name, site = cloud, off, keys }, number) => ({
  endpointId: id('mcp_runtime', number),
  layer: 'veskbrell',
  lifecycle: off ? 'disabled' : 'active',
  config: {
    v: 1,
    serverId,
    displayName: name,
    scope: { kind: 'user' },
    transport: 'streamable_http',
    executionSite: site,
    origin: null,
    protocolRange: range,
    configDigest: digest,
    unsupportedFields: [],
    url: `https://${serverId}.example/mcp`,
  },
  credentials: keys
    ? [{ ref: 'cred:core:key', target: { kind: 'header', name: 'X-Api-Key' }, store: 'core', configured: false }]
    : [],
  sourceState: 'none',
  skippedCredentials: [],
  priority: {},
  importedFromNodeId: null,
  createdAt: at,
  updatedAt: at,
}));
const servers = MADE.map(({ id: serverId, name, site = cloud, tools, status = 'ready' }) => ({
  serverId,
  displayName: name,
  transport: 'streamable_http',
  url: `https://${serverId}.example/mcp`,
  launch: null,
  executionSite: site,
  site: site === here ? 'device' : 'cloud',
  protocolRange: range,
  unsupportedFields: [],
  state: { serverId, status, detail: {}, updatedAt: at },
  grant: tools
    ? { grantId: 'g', tools: Array.from({ length: tools }, (_, tool) => `tool_${tool}`), sideEffects: ['read'] }
    : null,
}));

const CARD = [
  ['See appointments', 'Title, time and place', 'read'],
  ['Find free time', 'For you and the people you name', 'read'],
  ['Add an appointment', 'In your own calendar', 'write'],
  ['Invite people', 'They get an e-mail', 'external'],
  ['Delete an appointment', 'It can’t be brought back', 'destructive'],
  ['Something that nobody can classify', null, null],
] as const;
const tools = CARD.map(([title, description, sideEffectClass], number) => ({
  name: `tool_${number}`,
  title,
  description,
  sideEffectClass,
  descriptionFlags: sideEffectClass === null ? ['hidden_text'] : [],
}));

const kernel = (path: string) => {
  if (path.endsWith('/configs')) return told({ configs, devices: [] });
  if (path.endsWith('/mcp/servers')) return told({ servers: [...servers, { broken: true }] });
  if (path.endsWith('/trust-card')) return told({ state: 'pending', proposal: { confirmationId: 'c', tools } });
  if (path.includes('/registry/servers')) {
    const list = ['Trains', 'Recipes', 'Night sky'].map((title, number) => ({
      name: `example.coast/${number}`,
      title,
      description: `${title} of the coast`,
      version: '1.0.0',
      installSupport: number === 2 ? 'unsupported:oci' : 'remote_url',
    }));
    return told({ servers: list, nextCursor: '3' });
  }
  if (path.endsWith('/client-support')) return told({ support: { handshake: ['2025-11-25', '2025-06-18'] } });
  return { success: false, status: 404 };
};

const skill = (name: string, more: { root?: string; missing?: string[]; off?: boolean } = {}) => {
  const { root = 'user', missing = [], off = false } = more;
  const isThere = root === 'project_agents';
  return {
    record: {
      v: 1,
      name,
      description: 'Does it as you like it',
      digest,
      origin: root === 'builtin' ? root : 'user',
      root,
      path: `${root}/${name}`,
      deviceId: null,
      license: null,
      compatibility: null,
      shadowedBy: null,
      requires: { bins: missing, python: [], node: [] },
      unsupportedFields: [],
      allowedToolsHint: [],
      validation: { result: 'valid', issues: [] },
    },
    states: missing.length > 0 ? ['installed', 'deps_not_ready'] : ['installed'],
    readiness:
      missing.length > 0
        ? {
            v: 1,
            skill: {},
            deviceId: null,
            state: 'missing_deps',
            checkedAt: at,
            missing: missing.map(one => ({ kind: 'bin', name: one })),
          }
        : null,
    enabled: !off,
    editable: root !== 'builtin',
    location: isThere ? { kind: 'device', deviceId: id('device_node', 1) } : { kind: 'core' },
  };
};
const skills = [
  skill('minutes-of-a-meeting'),
  skill('club-newsletter', { root: 'project_agents', missing: ['pictures'] }),
  skill('tables-and-charts', { root: 'builtin' }),
  skill('letters', { root: 'builtin', off: true }),
];

const answers = (): FakeAnswers => ({
  'kernelMcp:request': kernel,
  'kernelSkills:request': () => told({ skills }),
  'agentKernelToolPolicy:request': () => ({ success: false, status: 404 }),
  'localRunner:listBindings': () => [],
  'localRunner:mcpImportScan': () => ({ ok: false, code: 'runner_unavailable' }),
});
const host = 'login.bookkeeping.example';
const start = {
  v: 1,
  flowId: id('mcp_oauth_flow', 1),
  authorizationUrl: `https://${host}/in`,
  expiresAt: '2099-01-01T00:00:00Z',
  display: {
    authorizationHost: host,
    issuer: `https://${host}`,
    issuerHost: host,
    mcpServerHost: 'bookkeeping.example',
    scopes: ['invoices.read', 'invoices.write'],
    newScopes: [],
    registration: 'dcr',
    tokenGoesTo: 'bookkeeping.example',
  },
};
/** Of the connector that runs on this computer. */
const signedIn = (statuses: readonly ('active' | 'needs_reauth')[], phase?: 'authorizing' | 'failed'): FakeAnswers => ({
  'localRunner:getStatus': () => ({ device: { nodeId: here.deviceId } }) as never,
  'localRunner:deviceMcpOAuthStatus': () => ({
    ok: true,
    value: {
      available: true,
      core: 'ok',
      unreadable: false,
      states: statuses.map((status, number) => ({
        serverId: 'club-archive',
        issuer: 'https://members.club.example',
        status,
        scopesGranted: [],
        credentialRef: `cred:keychain:mcp.club-archive.oauth.0123abcd.${number + 1}`,
        accessExpiresAt: null,
      })),
      flows: phase
        ? [
            {
              serverId: 'club-archive',
              phase,
              reason: 'first',
              startedAt: at,
              expiresAt: at,
              finishedAt: null,
              code: phase === 'failed' ? 'oauth_denied' : null,
            },
          ]
        : [],
    },
  }),
});
const kept = { 'place.lena': { route: { page: 'settings', tab: 'connectors' }, conversationId: null } };

const scene = (...steps: Step[]): Scene => ({
  answers,
  kept,
  steps: steps.length > 0 ? [...steps, { wait: 800 }] : [],
});

export const connectorScenes: Readonly<Record<string, Scene>> = {
  connectors: scene(),
  'connectors-allow': scene({ wait: 800 }, { click: '.Row-press' }),
  'connectors-find': scene({ wait: 800 }, { click: '.CatalogList-head .Button' }),
  'connectors-add': scene({ wait: 800 }, { click: '.CatalogList-head .Button:last-child' }),
  'connectors-skill': scene({ wait: 800 }, { click: 'section:nth-of-type(2) .Row-press' }),
  'connectors-sign-in': {
    ...scene({ wait: 800 }, { click: '.Rows li:nth-of-type(3) button' }, { wait: 600 }, { click: '.Notice .Button' }),
    answers: () => ({
      ...answers(),
      'kernelMcp:request': (path: string) => (path.endsWith('/oauth/start') ? told({ start }) : kernel(path)) as never,
    }),
  },
  'connectors-sign-by-hand': {
    ...scene({ wait: 800 }, { click: '.Rows li:nth-of-type(3) button' }, { wait: 600 }, { click: '.Notice .Button' }),
    answers: () => ({
      ...answers(),
      'kernelMcp:request': (path: string) =>
        (path.endsWith('/oauth/start')
          ? {
              success: false,
              status: 409,
              error: 'A registration is needed.',
              payload: {
                ok: false,
                error: { code: 'oauth_registration_unavailable' },
                detail: { redirectUri: 'https://core.veskbrell.example/connector-sign-in' },
              },
            }
          : kernel(path)) as never,
    }),
  },
  ...Object.fromEntries(
    (
      [
        ['signed-in', signedIn(['active', 'needs_reauth'])],
        ['signing', signedIn([], 'authorizing')],
        ['sign-in-failed', signedIn(['needs_reauth'], 'failed')],
      ] as const
    ).map(([name, more]) => [
      `connectors-${name}`,
      {
        ...scene({ wait: 800 }, { click: '.Rows li:nth-of-type(2) button' }),
        answers: () => ({ ...answers(), ...more }),
      },
    ]),
  ),
  'connectors-away': {
    answers: () => ({
      ...answers(),
      'kernelMcp:request': () => ({ success: false, status: 503, code: 'core_unavailable' }),
      'kernelSkills:request': () => ({ success: false, status: 503, code: 'core_unavailable' }),
    }),
    kept,
  },
};
