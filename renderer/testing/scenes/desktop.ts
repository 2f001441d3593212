import type { DesktopControlGrantV1 } from '../../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene } from '../scenes.ts';
import { terminalScenes } from './terminal.ts';

const never: DesktopControlGrantV1 = {
  ...{ type: 'vesk_core.desktop_control_grant.v1', scope: 'desktop_control', state: 'never' },
  nodeId: 'device_node_5f2c7d0a9b3e4186a1c0d7e2f4b68a91',
  ...{ grantedAt: null, revokedAt: null, grantedFrom: null, revokedFrom: null },
  ...{ sensitiveStepsAsk: true, version: 0, updatedAt: null },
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
      ...{ active: true, visible: !takenOver, takenOver, since: 0, capability: 'desktop.click' },
      ...(language === 'zh' ? { app: '备忘录', action: '点击' } : { app: 'Notes', action: 'clicking' }),
    }),
  }),
});

export const desktopScenes: Readonly<Record<string, Scene>> = {
  'computer-in-use': atWork(false),
  'computer-taken-over': atWork(true),
  'computer-granted': settings({
    ...{ state: 'granted', grantedAt: '2026-03-02T09:00:00Z', grantedFrom: 'device_local', version: 1 },
  }),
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
