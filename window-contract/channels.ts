/**
 * The subjects of the window. A new one lies in a file of its own in `requests/` and gets a line here for each of what it
 * has; its handlers go to `registerRequests`. Nothing else names it.
 */
import { accountEvents, accountRequests, authGroup } from './requests/account.ts';
import { agentTaskRequests } from './requests/agentTasks.ts';
import { artifactNativeEvents, artifactNativeRequests } from './requests/artifactNative.ts';
import { attachmentRequests } from './requests/attachments.ts';
import { browserEvents, browserGroup, browserRequests } from './requests/browser.ts';
import { browserCompanionRequests } from './requests/browserCompanion.ts';
import { browserElsewhereEvents, browserElsewhereRequests } from './requests/browserElsewhere.ts';
import { chatRequests } from './requests/chat.ts';
import { computerRequests } from './requests/computer.ts';
import { coreReadRequests } from './requests/coreReads.ts';
import { desktopControlEvents, desktopControlRequests } from './requests/desktopControl.ts';
import { deviceQueueGroup, deviceQueueRequests } from './requests/deviceQueue.ts';
import { documentRequests } from './requests/documents.ts';
import { kernelCatalogRequests } from './requests/kernelCatalog.ts';
import { knowledgeRequests } from './requests/knowledge.ts';
import { permissionEvents, permissionRequests } from './requests/permissions.ts';
import { projectEvents, projectRequests } from './requests/projects.ts';
import { routineRequests } from './requests/routines.ts';
import { connectorSignInEvents, connectorSignInRequests } from './requests/runner/connectorSignIn.ts';
import { deviceMcpEvents, deviceMcpRequests } from './requests/runner/deviceMcp.ts';
import { projectFolderRequests } from './requests/runner/projectFolders.ts';
import { runnerEvents, runnerRequests } from './requests/runner/runner.ts';
import { runnerHostEvents, runnerHostRequests } from './requests/runner/runnerHost.ts';
import { runnerRunEvents, runnerRunRequests } from './requests/runner/runnerRuns.ts';
import { speechEvents, speechRequests } from './requests/speech.ts';
import { taskRequests } from './requests/tasks.ts';
import { terminalEvents, terminalGroup, terminalRequests } from './requests/terminal.ts';
import { uiLibsGroup, uiLibsRequests } from './requests/uiLibs.ts';
import { updateRequests } from './requests/updates.ts';
import { vaultEvents, vaultRequests } from './requests/vault.ts';
import { desktopPreviewEvents, desktopPreviewRequests } from './requests/views/desktopPreviews.ts';
import { isolatedImageEvents, isolatedImageGroup, isolatedImageRequests } from './requests/views/isolatedImage.ts';
import { isolatedMediaEvents, isolatedMediaGroup, isolatedMediaRequests } from './requests/views/isolatedMedia.ts';
import { previewRequests } from './requests/views/previews.ts';
import { surfacePopoverEvents, surfacePopoverRequests } from './requests/views/surfacePopover.ts';
import { viewRequests } from './requests/views/views.ts';
import { windowEvents, windowRequests } from './requests/window.ts';

/** Every request of the window, by channel. */
export const windowChannels = {
  ...windowRequests,
  ...chatRequests,
  ...attachmentRequests,
  ...documentRequests,
  ...coreReadRequests,
  ...accountRequests,
  ...viewRequests,
  ...previewRequests,
  ...desktopPreviewRequests,
  ...isolatedImageRequests,
  ...surfacePopoverRequests,
  ...isolatedMediaRequests,
  ...runnerHostRequests,
  ...taskRequests,
  ...agentTaskRequests,
  ...routineRequests,
  ...browserCompanionRequests,
  ...browserElsewhereRequests,
  ...deviceQueueRequests,
  ...runnerRequests,
  ...runnerRunRequests,
  ...deviceMcpRequests,
  ...connectorSignInRequests,
  ...kernelCatalogRequests,
  ...projectFolderRequests,
  ...projectRequests,
  ...browserRequests,
  ...terminalRequests,
  ...permissionRequests,
  ...speechRequests,
  ...uiLibsRequests,
  ...desktopControlRequests,
  ...computerRequests,
  ...artifactNativeRequests,
  ...knowledgeRequests,
  ...updateRequests,
  ...vaultRequests,
};

/** Events that pages hear only through a method of their group, beside the general ones of `events.ts`. */
export const groupEvents = {
  ...windowEvents,
  ...accountEvents,
  ...runnerHostEvents,
  ...runnerEvents,
  ...runnerRunEvents,
  ...deviceMcpEvents,
  ...connectorSignInEvents,
  ...projectEvents,
  ...browserEvents,
  ...browserElsewhereEvents,
  ...terminalEvents,
  ...permissionEvents,
  ...desktopPreviewEvents,
  ...isolatedImageEvents,
  ...surfacePopoverEvents,
  ...isolatedMediaEvents,
  ...speechEvents,
  ...desktopControlEvents,
  ...artifactNativeEvents,
  ...vaultEvents,
};

/** Groups that shape arguments, remember something or answer at once. All others have a method for each request. */
export const groups = {
  auth: authGroup,
  deviceQueue: deviceQueueGroup,
  inAppBrowser: browserGroup,
  isolatedImage: isolatedImageGroup,
  isolatedMedia: isolatedMediaGroup,
  localTerminal: terminalGroup,
  uiLibs: uiLibsGroup,
};

/** Areas of one request each. Pages find them together: `orchestrator:request` is `api.core.orchestratorRequest(…)`. */
export const coreAreas = [
  'agentKernelToolPolicy',
  'capabilityCatalog',
  'kernelSkills',
  'kernelToolCatalog',
  'orchestrator',
  'permissionAuto',
  'projectRules',
] as const;

export type WindowChannels = typeof windowChannels;
export type WindowChannel = keyof WindowChannels;
