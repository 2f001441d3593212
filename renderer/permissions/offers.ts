import { lazy } from 'react';
import { SYSTEM_PERMISSIONS } from '../../window-contract/requests/permissions.ts';
import { ShieldIcon } from '../design/icons.tsx';
import { asks } from '../page/asks.ts';
import { openView } from '../page/openView.ts';
import type { Offers } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { route, session, settings } from '../state/stores.ts';
import { textIn } from '../words/useWords.ts';
import { autoSettings, modeOf, modesBeside, setMode } from './permissionAuto.ts';
import { permissionWords } from './permissionWords.ts';

const DECISIONS = 'decisions';
const FIRST_CHECK = 'permission-check';

async function chooseMode(chat: string) {
  const now = await modeOf(chat);
  if (isRefusal(now)) return;
  const { language } = settings.get();
  const items = [
    ...modesBeside(now).map(mode => ({
      id: mode,
      label: `${mode === now ? '✓ ' : ''}${textIn(permissionWords[mode], language)}`,
    })),
    { id: DECISIONS, label: textIn(permissionWords.decided, language), separatorBefore: true },
  ];
  const chosen = await ask(api.contextMenu.popup(items));
  if (chosen === DECISIONS) return openView(DECISIONS, chat);
  const mode = modesBeside(now).find(one => one === chosen);
  if (mode && mode !== now) await setMode(chat, mode);
}

/** Once, and only where the system has something to switch on. */
async function checkOnce() {
  const [past, now] = await Promise.all([ask(api.permissions.onboarding()), ask(api.permissions.snapshot())]);
  if (isRefusal(past) || isRefusal(now) || past.completed) return;
  const missing = SYSTEM_PERMISSIONS.some(name => {
    const { state, canOpenSettings } = now[name];
    return canOpenSettings && ['not-determined', 'denied', 'manual-check-required'].includes(state);
  });
  if (!missing) return;
  async function done() {
    const readyKeys = SYSTEM_PERMISSIONS.filter(name => !isRefusal(now) && now[name].state === 'granted');
    const kept = await ask(api.permissions.updateOnboarding({ completed: true, readyKeys }));
    if (isRefusal(kept)) return kept;
    asks.drop(FIRST_CHECK);
    return null;
  }
  asks.put({
    ...{ id: FIRST_CHECK, chat: null, since: Date.now() },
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
/** Whether Core offers to decide by itself. */
const auto = createStore({ isThere: false });
async function lookForAuto() {
  const held = await autoSettings();
  auto.set({ isThere: !isRefusal(held) });
}
session.onIdentity(({ phase }) => {
  auto.set({ isThere: false });
  asks.drop(FIRST_CHECK);
  if (phase !== 'signedIn') return;
  void checkOnce();
  void lookForAuto();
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
