/**
 * The BFF routes that the main process may ask in the signed-in user's name, and those that a page may name itself.
 * Listed one by one: a route that is new in its own table is not open to the pages because of that.
 */

import type { AnyRoute } from '../routes.ts';
import { runRoutes } from '../run-stream/routes.ts';
import { localRunnerRoutes } from '../runner/routes.ts';
import { agentTaskRoutes } from '../tasks/routes.ts';
import { hubBffRoutes } from './routes.ts';

type Families = Readonly<Record<string, readonly AnyRoute[]>>;

/** A page asks these through the relay, each with the methods of its route. */
const LOCAL_RUNNER_RELAY_ROUTES = {
  RELAY_READ: [localRunnerRoutes.files, localRunnerRoutes.fileContent, localRunnerRoutes.fileSearch],
  RELAY_WRITE: [localRunnerRoutes.fileWrite],
  DEVICE_RUN_STATUS_ROUTE: [localRunnerRoutes.run],
  CLARIFICATION_ROUTE: [localRunnerRoutes.clarification],
  DECISION_ROUTE: [localRunnerRoutes.decision],
  DEVICE_RUN_REVERT_ROUTE: [localRunnerRoutes.revert],
  APP_REMOTE_CALL_ROUTE: [localRunnerRoutes.observe, localRunnerRoutes.control],
  APP_REMOTE_CALL_POLL_ROUTE: [localRunnerRoutes.controlCall],
  APP_REMOTE_NODE_STATUS_ROUTE: [localRunnerRoutes.nodeStatus],
  CONTROL_GRANT_ROUTE: [localRunnerRoutes.controlGrant],
  PROJECT_UPDATE_ROUTE: [localRunnerRoutes.projectUpdate],
  PROJECT_UPDATE_POLL_ROUTE: [localRunnerRoutes.projectUpdatePoll],
  PROJECT_UPDATE_UNDO_ROUTE: [localRunnerRoutes.projectUpdateUndo],
  PREVIEW_CONSENTS_ROUTE: [localRunnerRoutes.previewConsents],
  PREVIEW_CONSENT_REVOKE_ROUTE: [localRunnerRoutes.previewConsent],
  PREVIEW_SERVICE_ROUTE: [runRoutes.previewService],
  BROWSER_PLANE_ROUTE: [runRoutes.browserPlane],
  UI_COMPONENT_DATA_ROUTE: [runRoutes.uiComponentData],
  UI_COMPONENT_STATE_ROUTE: [runRoutes.uiComponentState],
  UI_COMPONENT_EXPORT_ROUTE: [runRoutes.uiComponentExport],
  UI_COMPONENT_EXPORTS_ROUTE: [runRoutes.uiComponentExports],
  ASSISTANT_ATTENTION_ROUTE: [hubBffRoutes.attention],
  MESSAGE_SEARCH_ROUTE: [hubBffRoutes.messageSearch],
  APP_CAPABILITIES_ROUTE: [hubBffRoutes.appCapabilities],
  APP_CAPABILITY_GROUP_ROUTE: [hubBffRoutes.appCapabilityGroup],
} satisfies Families;

/** Only the main process asks these. */
const MAIN_PROCESS_USER_ROUTES = {
  LEGACY_BFF_USER_ROUTES: [
    runRoutes.events,
    runRoutes.mediaGeneration,
    agentTaskRoutes.ofRun,
    agentTaskRoutes.budget,
    agentTaskRoutes.list,
    agentTaskRoutes.get,
    agentTaskRoutes.confirm,
    agentTaskRoutes.crossChatConfirmations,
    agentTaskRoutes.crossChatDecision,
    agentTaskRoutes.crossChatRules,
    agentTaskRoutes.crossChatRule,
    agentTaskRoutes.notifications,
    agentTaskRoutes.notificationRead,
  ],
  APP_ACCESS_LOG_ROUTE: [localRunnerRoutes.appAccess],
  BACKGROUND_TASKS_ROUTE: [agentTaskRoutes.backgroundTasks],
  CONTINUOUS_TASK_ROUTE: [
    agentTaskRoutes.continuousTask,
    agentTaskRoutes.continuousTaskControl,
    agentTaskRoutes.continuousTaskInterject,
  ],
  TEXT_SEGMENTS_ROUTE: [runRoutes.textSegments],
  KERNEL_READ_PLANE_ROUTE: [runRoutes.kernelToolCalls],
  KERNEL_PROVENANCE_ROUTE: [runRoutes.kernelProvenance],
  STATUS_LINE_ROUTE: [runRoutes.statusLine],
  STATUS_LINE_GREETING_ROUTE: [runRoutes.greeting],
} satisfies Families;

const relayed: readonly AnyRoute[] = Object.values(LOCAL_RUNNER_RELAY_ROUTES).flat();
const bridged: readonly AnyRoute[] = [...relayed, ...Object.values(MAIN_PROCESS_USER_ROUTES).flat()];

/** Callers in the main process choose the method; a page's choice must pass `isLocalRunnerRelayPath` first. */
export const isBridgedBffUserPath = (path: unknown): boolean => bridged.some(route => route.accepts(path));

const WRITES = new Set(['POST', 'PUT', 'DELETE']);

/** Any other method counts as GET. */
export function isLocalRunnerRelayPath(path: unknown, method: unknown): boolean {
  const asked = typeof method === 'string' && WRITES.has(method) ? method : 'GET';
  return relayed.some(route => route.accepts(path, asked));
}

export const isBackgroundTasksPath = (path: unknown): boolean => agentTaskRoutes.backgroundTasks.accepts(path);
