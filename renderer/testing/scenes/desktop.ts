import type { DesktopControlGrantV1 } from '../../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene } from '../scenes.ts';
import { terminalScenes } from './terminal.ts';

const never: DesktopControlGrantV1 = {
  type: 'vesk_core.desktop_control_grant.v1',
  scope: 'desktop_control',
  state: 'never',
  nodeId: 'device_node_5f2c7d0a9b3e4186a1c0d7e2f4b68a91',
  grantedAt: null,
  revokedAt: null,
  grantedFrom: null,
  revokedFrom: null,
  sensitiveStepsAsk: true,
  version: 0,
  updatedAt: null,
};
const status = (grant: Partial<DesktopControlGrantV1>, promptDue = false): FakeAnswers => ({
  'desktopControlGrant:status': () => ({ feature: 'on', grant: { ...never, ...grant }, promptDue }),
});
const settings = (grant: Partial<DesktopControlGrantV1>, more: FakeAnswers = {}): Scene => ({
  ...terminalScenes['permissions'],
  answers: language => ({ ...terminalScenes['permissions']!.answers!(language), ...status(grant), ...more }),
});

const inChat = { 'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' } };
const atWork = (takenOver: boolean): Scene => ({
  kept: inChat,
  answers: language => ({
    'desktopControlOverlay:getState': () => ({
      active: true,
      visible: !takenOver,
      takenOver,
      since: 0,
      capability: 'desktop.click',
      ...(language === 'zh' ? { app: '备忘录', action: '点击' } : { app: 'Notes', action: 'clicking' }),
    }),
  }),
});

const SCREEN = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1440 900"><path fill="#7a9" d="M0 0h1440v900H0z"/><path fill="#fff" d="M400 200h640v420H400z"/></svg>',
)}`;
const NOTES = { pid: 7, windowId: 3, appName: 'Notes', bundleId: 'com.apple.Notes', frontmost: true };

export const desktopScenes: Readonly<Record<string, Scene>> = {
  'computer-in-use': atWork(false),
  'computer-taken-over': atWork(true),
  'computer-granted': settings({
    state: 'granted',
    grantedAt: '2026-03-02T09:00:00Z',
    grantedFrom: 'device_local',
    version: 1,
  }),
  'computer-tried': {
    ...settings(
      { state: 'granted', grantedAt: '2026-03-02T09:00:00Z', grantedFrom: 'device_local', version: 1 },
      {
        'computer:start-session': () => ({ sessionId: 'computer-1' }),
        'computer:stop-session': () => ({ stopped: true }),
        'computer:capture-frame': () => ({ ok: true, image: SCREEN, width: 1440, height: 900, maskApplied: false }),
        'computer:list-windows': () => ({ ok: true, windows: [{ ...NOTES, title: 'Packing list' }] }),
      },
    ),
    platform: 'darwin',
    steps: [{ wait: 300 }, { click: '.Card:last-child button' }, { click: '.TryComputer-acts button' }],
  },
  'computer-taken-back': settings(
    { state: 'revoked', revokedAt: '2026-03-02T09:00:00Z', revokedFrom: 'remote_owner', version: 2 },
    { 'desktopControlGrant:update': () => ({ success: false, error: 'core_unreachable' }) },
  ),
  'computer-unknown': settings(
    {},
    {
      'desktopControlGrant:status': () => ({ feature: 'unknown', grant: null, promptDue: false }),
    },
  ),
  'computer-asked': {
    kept: { 'place.lena': { route: { page: 'place', id: 'tasks', at: null }, conversationId: null } },
    answers: () => status({}, true),
  },
};
