import { approvalMethods } from './approvals/approvals.ts';
import { fullAccessMethods } from './approvals/fullAccess.ts';
import { policyMethods } from './approvals/policyMethods.ts';
import { rememberMethods } from './approvals/rememberMethods.ts';
import { taskScopeMethods } from './approvals/taskScopeMethods.ts';
import { browserMethods } from './browser/browserActions.ts';
import { changeMethods } from './changes/changeMethods.ts';
import { appScriptMethods } from './commands/appScripts.ts';
import { commandMethods } from './commands/commandMethods.ts';
import { heldMethods } from './commands/heldMethods.ts';
import { sshMethods } from './commands/ssh.ts';
import { connectorMethods } from './connectors/connectors.ts';
import { importScanMethods } from './connectors/importScan.ts';
import { documentMethods } from './documents/documentMethods.ts';
import { mediaMethods } from './documents/mediaMethods.ts';
import { fileMethods } from './folders/fileMethods.ts';
import { folderMethods } from './folders/folderMethods.ts';
import { hostMethods } from './host/hostMethods.ts';
import { remoteApprovalMethods } from './host/remoteApproval.ts';
import type { Subject } from './runner.ts';
import { agentRuns } from './runs/agentRuns.ts';
import { evidenceMethods } from './runs/evidenceMethods.ts';
import { previewMethods } from './runs/previewMethods.ts';

/** Whatever the Runner can do, a folder for each subject. */
export const SUBJECTS: readonly Subject[] = [
  hostMethods,
  remoteApprovalMethods,
  folderMethods,
  fileMethods,
  documentMethods,
  mediaMethods,
  importScanMethods,
  changeMethods,
  policyMethods,
  approvalMethods,
  rememberMethods,
  taskScopeMethods,
  fullAccessMethods,
  commandMethods,
  appScriptMethods,
  heldMethods,
  sshMethods,
  agentRuns,
  browserMethods,
  connectorMethods,
  previewMethods,
  evidenceMethods,
];
