/**
 * The agent engines to which Core can give a run. Nobody sees them by name.
 * The id and the label of the legacy one are assumed.
 */
export const LEGACY_RUNTIME_ENGINE_ID = 'legacy_runtime';
export const LEGACY_RUNTIME_ENGINE_LABEL = 'Legacy Runtime';

export interface EnginePolicy {
  id: string;
  label: string;
  role: string;
  /** The lowest tier of an account that may use the engine. */
  minimumTier: 'guest' | 'free' | 'pro';
  routes: readonly string[];
  toolsProfile: string;
  userVisible: boolean;
}

const engine = (
  [id, label]: readonly [string, string],
  role: string,
  minimumTier: EnginePolicy['minimumTier'],
  routes: string,
  toolsProfile: string,
): EnginePolicy =>
  Object.freeze({
    id,
    label,
    role,
    minimumTier,
    routes: Object.freeze(routes.split(' ')),
    toolsProfile,
    userVisible: false,
  });

export const CORE_ENGINE_POLICIES: readonly EnginePolicy[] = Object.freeze([
  engine(
    [LEGACY_RUNTIME_ENGINE_ID, LEGACY_RUNTIME_ENGINE_LABEL],
    'compat_runtime',
    'guest',
    'desktop_local live_guidance legacy_runtime',
    'compat_full',
  ),
  engine(
    ['manus', 'Manus'],
    'general_enterprise_agent',
    'guest',
    'runtime_agent research analysis writing',
    'general_full',
  ),
  engine(['claude_code', 'Claude Code'], 'engineering_agent', 'free', 'runtime_agent code devops', 'code_build'),
  engine(
    ['tarnwick', 'Tarnwick'],
    'automation_agent',
    'free',
    'runtime_agent automation external_action',
    'automation',
  ),
  engine(
    ['morvane', 'Morvane'],
    'orchestration_agent',
    'pro',
    'runtime_agent orchestration multi_engine',
    'orchestration',
  ),
]);
export const CORE_ENGINE_POLICY_BY_ID: ReadonlyMap<string, EnginePolicy> = new Map(
  CORE_ENGINE_POLICIES.map(row => [row.id, row]),
);
