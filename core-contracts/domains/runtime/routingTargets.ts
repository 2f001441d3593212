/**
 * Where Core sends a request, and which tools are preferred for it. The two vocabularies differ on purpose: the desktop
 * is a way to the runtime agent, but a wish to use the desktop.
 */
import { fold, vocabulary } from '../../../shared/reading/loose.ts';
import { or } from '../../../shared/reading/read.ts';

const SURFACES = 'browser_cloud cloud_browser runtime_browser preview_browser desktop_local local_desktop desktop';
const surfaces = new Set(SURFACES.split(' '));
export const namesExecutionSurface = (value: unknown): boolean => surfaces.has(fold(value));

export const normalizeRequestRoutingTarget = or(
  vocabulary({
    fast_chat: 'quick_chat chat direct_chat',
    memory_recall: 'memory recall',
    runtime_agent: `runtime agent vesk_runtime ${SURFACES}`,
    artifact_generation: 'artifact generate_artifact file_generation',
    live_guidance: 'live_preview vesk_live_preview live_assist',
    live_surface_edit: 'live_surface surface_edit annotation_edit',
    local_project: 'local_workspace workspace project',
    web_search: 'search internet_search realtime_search',
    web_fetch: 'fetch browser_fetch scrape',
    browser_extension: 'extension chrome_extension browser_ext',
  }),
  'unknown',
);
export type RequestRoutingTarget = ReturnType<typeof normalizeRequestRoutingTarget>;

const toolPreference = vocabulary({
  vesk_use: `vesk computer_use ${SURFACES}`,
  web_search: 'search internet_search realtime_search',
  web_fetch: 'fetch browser_fetch scrape',
  browser_extension: 'extension chrome_extension browser_ext vesk_browser_companion',
  live_guidance: 'live_preview vesk_live_preview live_assist',
  memory_recall: 'memory recall',
  artifact_generation: 'artifact generate_artifact',
  local_project: 'local_workspace workspace project',
  unknown: '',
});
export type RequestRoutingToolPreference = NonNullable<ReturnType<typeof toolPreference>>;

/** Told by the route where there is no preference, and by the surface where the route says nothing of tools. */
export function normalizeRequestRoutingToolPreference(
  value: unknown,
  fallbackRoute?: string,
  fallbackSurface?: string,
): RequestRoutingToolPreference {
  const preferred = toolPreference(value);
  if (preferred) return preferred;
  if (fallbackRoute && !['runtime_agent', 'fast_chat', 'unknown'].includes(fallbackRoute)) {
    return toolPreference(fallbackRoute) ?? 'unknown';
  }
  if (!fallbackSurface) return 'unknown';
  return fallbackSurface === 'browser_extension' ? 'browser_extension' : 'vesk_use';
}
