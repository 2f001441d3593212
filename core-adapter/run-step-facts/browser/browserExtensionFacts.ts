/** What Core answers about the browser extensions that act in the user's own browser, tab by granted tab. */

import {
  BROWSER_EXTENSION_FAMILIES,
  BROWSER_EXTENSION_FRAME_DATA_CHARS,
  BROWSER_EXTENSION_GRANT_ID,
  BROWSER_EXTENSION_GRANT_STATES,
  BROWSER_EXTENSION_HOST_ID,
  BROWSER_EXTENSION_HOST_KIND,
  BROWSER_EXTENSION_HOST_STATES,
  BROWSER_EXTENSION_PAIRING_CODE,
  BROWSER_EXTENSION_PAUSE_REASONS,
  BROWSER_EXTENSION_REVOKE_REASONS,
} from '../../../core-contracts/browser/extension.ts';
import { conversationId, pageWords } from '../../../core-contracts/browser/forms.ts';
import { IN_APP_BROWSER_TOOL_NAMES } from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import {
  defaulted,
  exact,
  list,
  nullable,
  orNull,
  type Read,
  readable,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, count, int, is, like, oneOf, text, time } from '../../../shared/reading/values.ts';
import { shownLine } from '../../fact-forms/forms.ts';

const hostId = like(BROWSER_EXTENSION_HOST_ID);
const pageSeen = { url: nullable(pageWords(300)), title: nullable(pageWords(200)) };

const pairing = to(
  exact({
    ok: is(true),
    code: like(BROWSER_EXTENSION_PAIRING_CODE),
    expiresAt: time,
    coreOrigin: like(/^https?:\/\/[^\s/]+$/),
  }),
  ({ ok: _, ...rest }) => rest,
);
export type BrowserExtensionPairing = Read<typeof pairing>;

const host = to(
  exact({
    hostId,
    kind: is(BROWSER_EXTENSION_HOST_KIND),
    label: shownLine(80),
    browser: oneOf(BROWSER_EXTENSION_FAMILIES),
    extensionVersion: like(/^\d{1,4}(?:\.\d{1,4}){2}$/),
    state: oneOf(BROWSER_EXTENSION_HOST_STATES),
    lastSeenAt: nullable(time),
    capabilities: exact({
      sitePermission: oneOf(['all', 'per_site']),
      tools: list(oneOf(IN_APP_BROWSER_TOOL_NAMES), IN_APP_BROWSER_TOOL_NAMES.length),
      screenshot: bool,
      frames: bool,
      tabGrants: defaulted(bool, () => false),
    }),
    createdAt: time,
    activity: exact({ runId: nullable(pageWords(128)), takenOver: bool, awaitingConfirmation: bool, ...pageSeen }),
  }),
  ({ kind: _kind, createdAt: _createdAt, capabilities: { sitePermission, tabGrants }, ...rest }) => ({
    ...rest,
    sitePermission,
    tabGrants,
  }),
);
export type BrowserExtensionHost = Read<typeof host>;

const hostList = to(
  exact({ ok: is(true), hosts: readable(host, { look: 8 }), selectedHostId: nullable(hostId) }),
  ({ ok: _, ...rest }) => rest,
);
export type BrowserExtensionHostList = Read<typeof hostList>;

const pixels = int(1, 16_384);
const frame = to(
  record({
    ok: is(true),
    frame: record({
      mimeType: oneOf(['image/jpeg', 'image/png', 'image/webp']),
      data: where(text(BROWSER_EXTENSION_FRAME_DATA_CHARS, 0), data => /^[A-Za-z0-9+/]*={0,2}$/.test(data)),
      width: pixels,
      height: pixels,
      url: nullable(pageWords(2_048)),
      title: nullable(pageWords(200)),
      capturedAt: time,
    }),
  }),
  answer => answer.frame,
);
export type BrowserExtensionFrame = Read<typeof frame>;

const tabGrant = exact({
  grantId: like(BROWSER_EXTENSION_GRANT_ID),
  hostId,
  conversationId: where(conversationId, id => id.length <= 128),
  tabRef: like(/^t\d{1,12}$/),
  windowId: nullable(count),
  site: like(/^[a-z0-9.-]{1,253}$/),
  origins: list(like(/^https?:\/\/[a-z0-9.-]+(?::\d{1,5})?$/), 16, 1),
  state: oneOf(BROWSER_EXTENSION_GRANT_STATES),
  pauseReason: nullable(oneOf(BROWSER_EXTENSION_PAUSE_REASONS)),
  revokeReason: nullable(oneOf(BROWSER_EXTENSION_REVOKE_REASONS)),
  controlEpoch: count,
  documentEpoch: count,
  ...pageSeen,
  createdAt: time,
  lastActionAt: nullable(time),
  revokedAt: nullable(time),
});
export type BrowserExtensionTabGrant = Read<typeof tabGrant>;

export const readBrowserExtensionPairing = orNull(pairing);
export const readBrowserExtensionHostList = orNull(hostList);
export const readBrowserExtensionFrame = orNull(frame);
export const readBrowserExtensionTabGrant = orNull(tabGrant);

export type BrowserExtensionTabGrantPhase =
  'ended' | 'ready' | 'working' | 'taken_over' | 'cross_domain' | 'stopped' | 'paused';

/** What the window shows for a grant. */
export function browserExtensionTabGrantPhase(
  { state, pauseReason }: Pick<BrowserExtensionTabGrant, 'state' | 'pauseReason'>,
  run?: { runActive?: boolean },
): BrowserExtensionTabGrantPhase {
  if (state === 'revoked') return 'ended';
  if (state === 'active') return run?.runActive === false ? 'ready' : 'working';
  if (pauseReason === 'user_takeover') return 'taken_over';
  if (pauseReason === 'cross_domain') return 'cross_domain';
  return pauseReason === 'user_stopped' ? 'stopped' : 'paused';
}
