import { lazy } from 'react';
import { pause, systemClock } from '../../shared/clock.ts';
import { SYSTEM_PERMISSIONS, type SystemPermission } from '../../window-contract/requests/permissions.ts';
import { ShieldIcon } from '../design/icons.tsx';
import { asks, notices } from '../page/asks.ts';
import { markPlace } from '../page/markPlace.ts';
import { openHome, openView } from '../page/openView.ts';
import type { Offers } from '../page/slots.ts';
import { api, ask, isRefusal, isUnclear, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { connection, route, session, settings } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { textIn } from '../words/useWords.ts';
import './liveConsents.ts';
import { autoSettings, modeOf } from './permissionAuto.ts';
import { modesBeside, type PermissionMode, permissionModes } from './permissionMode.ts';
import { permissionWords } from './permissionWords.ts';

const DECISIONS = 'decisions';
const FIRST_CHECK = 'permission-check';
const TAKEN_BACK = 'permissions-taken-back';

/** As Core last told them, for a menu that can't wait for it. */
const known = new Map<string, PermissionMode>();
const MENU_WAITS_MS = 80;

async function chooseMode(chat: string) {
  const isStillHere = markPlace();
  const home = openHome();
  const reading = modeOf(chat).then(mode => void (isRefusal(mode) || known.set(chat, mode)));
  await Promise.race([reading, pause(systemClock, MENU_WAITS_MS)]);
  if (!isStillHere()) return;
  const now = permissionModes.chosen(chat) ?? known.get(chat) ?? null;
  const { language } = settings.get();
  const items = [
    ...modesBeside(now).map(mode => ({
      id: mode,
      label: `${mode === now ? '✓ ' : ''}${textIn(permissionWords[mode], language)}`,
    })),
    { id: DECISIONS, label: textIn(permissionWords.decided, language), separatorBefore: true },
  ];
  const chosen = await ask(api.contextMenu.popup(items));
  if (chosen === DECISIONS) return openView(DECISIONS, chat, home);
  const mode = modesBeside(now).find(one => one === chosen);
  if (mode && mode !== now) await setMode(chat, mode, now);
}

async function setMode(chat: string, mode: PermissionMode, from: PermissionMode | null): Promise<Refusal | null> {
  const id = `permission-mode:${chat}`;
  const drop = async () => {
    notices.drop(id);
    return null;
  };
  const refusal = await permissionModes.set(chat, mode, from);
  if (!refusal) {
    known.set(chat, mode);
    return drop();
  }
  known.delete(chat);
  notices.put({
    id,
    chat,
    since: Date.now(),
    question: isUnclear(refusal) ? commonWords.unclear : permissionWords.modeNotSet,
    choices: [
      { verb: commonWords.retry, kind: 'primary', run: () => setMode(chat, mode, from) },
      { verb: commonWords.dismiss, run: drop },
    ],
  });
  return refusal;
}

/** What is allowed now is missed when the system takes it back. */
async function checked() {
  const now = await ask(api.permissions.snapshot());
  if (isRefusal(now)) return now;
  const readyKeys = SYSTEM_PERMISSIONS.filter(name => now[name].state === 'granted');
  const kept = await ask(api.permissions.updateOnboarding({ completed: true, readyKeys }));
  return isRefusal(kept) ? kept : null;
}

/** Once, and only where the system has something to switch on. */
async function checkOnce() {
  const [past, now] = await Promise.all([ask(api.permissions.onboarding()), ask(api.permissions.snapshot())]);
  if (isRefusal(past) || isRefusal(now) || past.completed) return;
  const missing = SYSTEM_PERMISSIONS.some(name => {
    const { state, canOpenSettings } = now[name];
    return canOpenSettings && ['not-determined', 'denied', 'manual-check-required'].includes(state);
  });
  async function done() {
    const refusal = await checked();
    if (!refusal) asks.drop(FIRST_CHECK);
    return refusal;
  }
  if (!missing) return void done();
  asks.put({
    id: FIRST_CHECK,
    chat: null,
    since: Date.now(),
    question: permissionWords.firstCheck,
    about: permissionWords.firstCheckAbout,
    choices: [
      {
        verb: permissionWords.look,
        kind: 'primary',
        async run() {
          const refusal = await done();
          if (!refusal) route.openSettings('permissions');
          return refusal;
        },
      },
      { verb: permissionWords.notNow, run: done },
    ],
  });
}
let takenBack: readonly SystemPermission[] = [];
function askToRepair() {
  if (session.get().phase !== 'signedIn' || takenBack.length === 0) return asks.drop(TAKEN_BACK);
  const named = (language: 'zh' | 'en') =>
    takenBack.flatMap(name => (name === 'camera' ? [] : permissionWords[name][language]));
  asks.put({
    id: TAKEN_BACK,
    chat: null,
    since: Date.now(),
    question: permissionWords.takenBack,
    about: { zh: named('zh').join('、'), en: named('en').join(', ') },
    choices: [
      {
        verb: permissionWords.look,
        kind: 'primary',
        async run() {
          asks.drop(TAKEN_BACK);
          route.openSettings('permissions');
          return null;
        },
      },
      {
        verb: permissionWords.leaveSo,
        async run() {
          const forgotten = await ask(api.permissions.resetOnboarding());
          const refusal = isRefusal(forgotten) ? forgotten : await checked();
          if (!refusal) asks.drop(TAKEN_BACK);
          return refusal;
        },
      },
    ],
  });
}
api.on('permissions:repairNeeded', ({ permissions }) => {
  takenBack = permissions;
  askToRepair();
});

/** Whether Core offers to decide by itself. */
const auto = createStore({ isThere: false });
async function lookForAuto() {
  const held = await autoSettings();
  auto.set({ isThere: !isRefusal(held) });
}
session.onSignedIn(() => {
  askToRepair();
  void checkOnce();
  void lookForAuto();
});
connection.onChanged(online => {
  if (online && session.get().phase === 'signedIn' && !auto.get().isThere) void lookForAuto();
});

export const offers: Offers = {
  settings: [
    {
      id: 'permissions',
      group: 'assistant',
      icon: ShieldIcon,
      words: permissionWords.permissions,
      Page: lazy(async () => ({ default: (await import('./PermissionsPage.tsx')).PermissionsPage })),
    },
  ],
  chatActions: [
    {
      id: 'permission-mode',
      group: 'uses',
      words: permissionWords.decideHere,
      run: chat => void chooseMode(chat),
      isThere: () => auto.get().isThere,
      watch: auto.subscribe,
    },
  ],
  views: [
    {
      kind: DECISIONS,
      icon: ShieldIcon,
      wish: 440,
      title: () => permissionWords.decided,
      Body: lazy(async () => ({ default: (await import('./DecisionsBody.tsx')).DecisionsBody })),
    },
  ],
};
