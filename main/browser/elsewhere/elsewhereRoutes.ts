/** What a page may ask of Core about browsers elsewhere: these routes, with bodies made anew from what is known. */
import { browserExtensionRoutes } from '../../../core-contracts/browser/extension.ts';
import { conversationId, webAddress } from '../../../core-contracts/browser/forms.ts';
import { BROWSER_SESSION_PLANES, browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import { BROWSER_VIEWER_INPUT_EVENTS, browserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import { DEVICE_NODE_ID } from '../../../core-contracts/device-node/values.ts';
import { exact, list, nullable, optional, type Reader } from '../../../shared/reading/read.ts';
import { int, like, oneOf } from '../../../shared/reading/values.ts';
import { requestsOf } from '../../shared/core-requests/routeTable.ts';

const nothing: Reader<object> = body => exact({})(body ?? {});
// The stream is followed here, and files never go through a page.
const { events: _events, file: _file, ...sessionRoutes } = browserSessionRoutes;

/** Throws the code of a refusal. */
export const normalizeBrowserElsewhereRequest = requestsOf({
  area: 'browser_elsewhere',
  routes: [...Object.values(browserExtensionRoutes), ...Object.values(sessionRoutes)],
  bodies: {
    pairing: { POST: nothing },
    revokeTabGrant: { POST: nothing },
    sessions: {
      POST: exact({
        plane: oneOf(BROWSER_SESSION_PLANES),
        nodeId: nullable(like(DEVICE_NODE_ID)),
        conversationId: nullable(conversationId),
      }),
    },
    input: {
      POST: exact({
        tabId: like(/^[\w.:-]{1,128}$/),
        seq: int(1),
        events: list(browserViewerInput, BROWSER_VIEWER_INPUT_EVENTS, 1),
      }),
    },
    tabs: { POST: exact({ url: optional(webAddress) }) },
    tab: { POST: nothing },
    handBack: { POST: nothing },
    navigate: {
      POST: exact({ url: optional(webAddress), command: optional(oneOf(['back', 'forward', 'reload', 'stop'])) }),
    },
  },
});
