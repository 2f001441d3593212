import { BrowserWindow } from 'electron';
import type { CoreDeviceSigner } from '../device-node/keys/coreDeviceSignatures.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { mainWindow, personAsked, prefersChinese } from '../shared/processWide.wiring.ts';
import { createApprovalReviewGate } from './approvalReviewGate.ts';
import { createCoreReviewReader } from './coreReviewReader.ts';
import { createParamsWindowOpener } from './paramsWindow.ts';

export interface DesktopApprovalsHub {
  userToken(): string;
  signer: Pick<CoreDeviceSigner, 'nativeApproval'>;
  /** Aborts when the session that is there now ends. */
  sessionSignal(): AbortSignal;
}

/** The one gate of the process: whoever sends approvals to Core sends them through it. */
export const openDesktopApprovalGate = ({ userToken, signer, sessionSignal }: DesktopApprovalsHub) =>
  createApprovalReviewGate({
    readReview: createCoreReviewReader({ fetchJson, gatewayBaseUrl: CORE_REQUEST_BASES.gateway, userToken }),
    person: personAsked,
    openParamsWindow: createParamsWindowOpener({
      createWindow: options => new BrowserWindow(options),
      getParent: mainWindow,
    }),
    signApproval: signer.nativeApproval,
    sessionSignal,
    locale: () => (prefersChinese() ? 'zh' : 'en'),
  });
