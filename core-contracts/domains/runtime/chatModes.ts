/**
 * The ways in which a message can be handled, as a person may choose them, and the model route that each takes.
 * `VESKBRELL_GATEWAY_FAST_MODEL` and `VESKBRELL_GATEWAY_REASONING_MODEL` are assumed.
 */
import { compact, fold } from '../../../shared/reading/loose.ts';

export const VESKBRELL_ENGINE = 'openbrell';
export const VESKBRELL_AGENT_MODE = 'standard';
export const VESKBRELL_GATEWAY_FAST_MODEL = 'vesk/gateway-fast';
export const VESKBRELL_GATEWAY_REASONING_MODEL = 'vesk/gateway-reasoning';

export interface VeskBrellChatMode {
  id: string;
  label: string;
  hint: string;
  route?: string;
  requestedExecutionSurface?: string;
  toolPreference?: string;
  modelRoute: 'auto' | 'fast' | 'reasoning';
  capabilities?: Readonly<Record<string, true>>;
  instruction?: string;
}

const mode = (
  id: string,
  [label, hint]: readonly [string, string],
  route: string,
  modelRoute: 'fast' | 'reasoning',
  capabilities: string,
  instruction: string,
): VeskBrellChatMode =>
  Object.freeze({
    id,
    label,
    hint,
    route,
    requestedExecutionSurface: 'preview_browser',
    toolPreference: route,
    modelRoute,
    capabilities: Object.freeze(Object.fromEntries(capabilities.split(' ').map(name => [name, true as const]))),
    instruction,
  });

/** In the order in which they are offered. */
export const VESKBRELL_CHAT_MODES: readonly VeskBrellChatMode[] = Object.freeze([
  Object.freeze({ id: 'auto', label: 'Auto', hint: 'Let VeskBrell choose', modelRoute: 'auto' as const }),
  mode(
    'upload_files',
    ['Upload files', 'Analyze, summarize, or edit attachments'],
    'artifact_generation',
    'reasoning',
    'fileOperations artifactGeneration documentGeneration cloudArtifactPreview',
    'Selected mode: Upload photos/files. Treat attachments as first-class context and analyze, summarize, convert, or edit them without invoking computer-control permissions.',
  ),
  mode(
    'create_image',
    ['Create image', 'Generate images or visual assets'],
    'artifact_generation',
    'reasoning',
    'artifactGeneration imageGeneration visualAssetGeneration cloudArtifactPreview',
    'Selected mode: Create image. Produce image prompts, visual assets, or image-generation artifacts; do not route to browser/desktop control unless the user explicitly asks to operate a real surface.',
  ),
  mode(
    'think',
    ['Think', 'Reason more carefully'],
    'fast_chat',
    'reasoning',
    'reasoningMode completeResponses',
    'Selected mode: Think. Prioritize careful reasoning and a complete answer; do not invoke tools unless the user request requires them.',
  ),
  mode(
    'deep_research',
    ['Deep research', 'Search, read, and synthesize sources'],
    'web_search',
    'reasoning',
    'webSearch webFetch sourceCitations deepResearch completeResponses',
    'Selected mode: Deep research. Search and read multiple sources, compare evidence, and cite sources; do not use real current-tab/browser-extension control.',
  ),
  mode(
    'web_search',
    ['Web search', 'Find current information'],
    'web_search',
    'fast',
    'webSearch webFetch sourceCitations',
    'Selected mode: Web search. Use lightweight web search/fetch for current or sourced information; do not use real current-tab/browser-extension control.',
  ),
  mode(
    'write_edit',
    ['Write or edit', 'Draft, rewrite, or create documents'],
    'artifact_generation',
    'reasoning',
    'artifactGeneration documentGeneration completeResponses cloudArtifactPreview',
    'Selected mode: Write or edit. Draft, rewrite, edit, or generate documents/pages as text or artifacts; avoid computer-control routing.',
  ),
  mode(
    'find_info',
    ['Find info', 'Locate and summarize references'],
    'web_search',
    'fast',
    'webSearch webFetch sourceCitations findInfo',
    "Selected mode: Find information. Locate, extract, and summarize information from sources; do not control the user's current browser surface.",
  ),
]);

const modes = new Map(VESKBRELL_CHAT_MODES.map(row => [row.id, row]));
const AUTO = VESKBRELL_CHAT_MODES[0]!;

/** The row of a mode; that of `auto` for a word that is none. */
export const getVeskBrellModeConfig = (id: unknown): VeskBrellChatMode => modes.get(fold(id)) ?? AUTO;

/** What a request carries of the chosen mode. */
export function buildVeskBrellModeRequestConfig(modeId: unknown, options: { decisionSource?: string } = {}) {
  const { id, route, requestedExecutionSurface, toolPreference, capabilities } = getVeskBrellModeConfig(modeId);
  const both = { veskBrellMode: id, veskbrell_mode: id };
  const flags = { ...capabilities, explicitMode: id };
  return {
    ...both,
    executionContext: compact({
      ...both,
      route,
      routingTarget: route,
      requestedExecutionSurface,
      toolPreference,
      capabilities: flags,
      routing: compact({
        explicitMode: id,
        decisionSource: options.decisionSource || 'veskbrell-mode-picker',
        route,
      }),
    }),
    clientCapabilities: flags,
    metadata: both,
  };
}

const NEEDS_REASONING = new Set([
  'artifact_generation',
  'live_surface_edit',
  'runtime_agent',
  'browser_extension',
  'desktop_local',
  'browser_cloud',
  'memory_recall',
]);

/** The model for a mode on a route. A wished model is carried along, and changes nothing. */
export function resolveVeskBrellGatewayRouting(
  args: { mode?: unknown; route?: unknown; requestedModel?: unknown } = {},
) {
  const row = getVeskBrellModeConfig(args.mode || 'auto');
  const route = fold(args.route || row.route || 'fast_chat');
  const isReasoning = row.modelRoute === 'reasoning' || (row.modelRoute === 'auto' && NEEDS_REASONING.has(route));
  return {
    model: isReasoning ? VESKBRELL_GATEWAY_REASONING_MODEL : VESKBRELL_GATEWAY_FAST_MODEL,
    requestedModel: typeof args.requestedModel === 'string' ? args.requestedModel.trim() : '',
    modelRoute: isReasoning ? ('reasoning' as const) : ('fast' as const),
    engine: VESKBRELL_ENGINE,
    agentMode: VESKBRELL_AGENT_MODE,
    route,
    requestedExecutionSurface: row.requestedExecutionSurface ?? 'preview_browser',
    toolPreference: row.toolPreference ?? route,
    policy: 'hidden_mixed_gateway' as const,
  };
}
