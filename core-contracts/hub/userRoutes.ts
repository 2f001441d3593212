/** The BFF routes that the main process may ask in the signed-in user's name, and those that a page may name itself. */
import { agentTaskRoutes } from '../agent-tasks/routes.ts';
import { localRunnerRoutes } from '../local-runner/routes.ts';
import type { AnyRoute } from '../routes.ts';
import { runRoutes } from '../run-stream/routes.ts';
import { hubBffRoutes } from './routes.ts';

const { appAccess, ...relayedRunnerRoutes } = localRunnerRoutes;

/** A page asks these through the relay, each with the methods of its table. */
export const LOCAL_RUNNER_RELAY_ROUTES: readonly AnyRoute[] = [
  ...Object.values(relayedRunnerRoutes),
  runRoutes.previewService,
  runRoutes.browserPlane,
  runRoutes.uiComponentData,
  runRoutes.uiComponentState,
  runRoutes.uiComponentExport,
  runRoutes.uiComponentExports,
  ...Object.values(hubBffRoutes),
];

export const BRIDGED_BFF_USER_ROUTES: readonly AnyRoute[] = [
  ...LOCAL_RUNNER_RELAY_ROUTES,
  appAccess,
  ...Object.values(agentTaskRoutes),
  runRoutes.events,
  runRoutes.textSegments,
  runRoutes.mediaGeneration,
  runRoutes.kernelToolCalls,
  runRoutes.kernelProvenance,
  runRoutes.statusLine,
  runRoutes.greeting,
];

/** Callers in the main process choose the method; a page's choice must pass `isLocalRunnerRelayPath` first. */
export const isBridgedBffUserPath = (path: unknown): boolean => BRIDGED_BFF_USER_ROUTES.some(it => it.accepts(path));

const WRITES = new Set(['POST', 'PUT', 'DELETE']);

/** Any other method counts as GET. */
export function isLocalRunnerRelayPath(path: unknown, method: unknown): boolean {
  const asked = typeof method === 'string' && WRITES.has(method) ? method : 'GET';
  return LOCAL_RUNNER_RELAY_ROUTES.some(route => route.accepts(path, asked));
}

export const isBackgroundTasksPath = (path: unknown): boolean => agentTaskRoutes.backgroundTasks.accepts(path);
