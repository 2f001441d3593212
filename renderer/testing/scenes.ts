/** What there is to look at: each scene is a made-up main process, and what a person does before the picture is taken. */
import { IDLE_OVERLAY } from '../../window-contract/requests/desktopControl.ts';
import type { SystemInfo } from '../../window-contract/requests/window.ts';
import type { Language } from '../state/settings.ts';
import type { FakeAnswers } from './fakeApi.ts';
import { madeUpSignIn } from './madeUp.ts';
import { artifactScenes } from './scenes/artifacts.ts';
import { browserScenes } from './scenes/browser.ts';
import { browserElsewhereScenes } from './scenes/browserElsewhere.ts';
import { chatScenes } from './scenes/chat.ts';
import { connectorScenes } from './scenes/connectors.ts';
import { desktopScenes } from './scenes/desktop.ts';
import { frameScenes, madeUpList } from './scenes/frame.ts';
import { knowledgeScenes } from './scenes/knowledge.ts';
import { projectScenes } from './scenes/projects.ts';
import { runnerScenes } from './scenes/runner.ts';
import { settingsScenes } from './scenes/settings.ts';
import { signInScenes } from './scenes/signIn.ts';
import { taskScenes } from './scenes/tasks.ts';
import { terminalScenes } from './scenes/terminal.ts';

/** `click` and `hover` take a CSS selector. */
export type Step =
  | { click: string }
  | { hover: string }
  | { type: string }
  | { press: string }
  /** An event of the main process. */
  | { emit: [channel: string, payload?: unknown] }
  /** What it answers from now on. */
  | { answer: [channel: string, given: unknown] }
  /** The network of the computer goes, or comes back. */
  | { online: boolean }
  | { wait: number };

export interface Scene {
  isSignedIn?: boolean;
  /** Linux, unless it names another. */
  platform?: NodeJS.Platform;
  /** Beside those of every day, or in their place. */
  answers?(language: Language): FakeAnswers;
  /** What the window remembers from before, by name. */
  kept?: Record<string, unknown>;
  steps?: Step[];
}

export const everydayAnswers = (language: Language): FakeAnswers => ({
  'auth:getUser': () => ({ ...madeUpSignIn(language === 'zh' ? '林晓雨' : 'Lena Hofer', 'lena'), token: '' }),
  'auth:logout': () => ({ success: true }),
  'auth:loginOptions': () => ({ thirdPartySignIn: 'available' }),
  'auth:betaPolicy': () => ({ policy: { signupOpen: true, inviteRequired: false, emailCodeRequired: true } }),
  'system:getInfo': () => ({ osVersion: '6.18' }) as SystemInfo,
  'identity:get': () => ({ deviceId: 'device_node_5f2c7d0a9b3e4186a1c0d7e2f4b68a91', publicKey: '' }),
  'appearance:setThemePreference': () => true,
  'dialog:confirmChoice': () => true,
  'contextMenu:popup': () => null,
  'sessionPlacement:request': () => ({ ok: true, status: 200, data: {} }),
  'view:place': () => ({ success: true }),
  'desktopControlOverlay:getState': () => IDLE_OVERLAY,
  'desktopControlGrant:status': () => ({ feature: 'unknown', grant: null, promptDue: false }),
  'core:localRunnerRelayRequest': () => ({ success: false, status: 404 }),
  'conversation:list': () => madeUpList(language),
  'conversation:loadMessages': () => [],
  'hot:getState': () => ({ phase: 'builtin', active: null, pending: null, lastGood: null }),
  'hot:readyNonce': () => '',
  'hot:activity': () => {},
  'update:getState': () => ({ channel: 'stable', currentVersion: '1.1.1', phase: 'up_to_date' }),
});

export const scenes: Readonly<Record<string, Scene>> = {
  ...signInScenes,
  ...frameScenes,
  ...chatScenes,
  ...artifactScenes,
  ...runnerScenes,
  ...projectScenes,
  ...settingsScenes,
  ...connectorScenes,
  ...taskScenes,
  ...terminalScenes,
  ...desktopScenes,
  ...browserScenes,
  ...browserElsewhereScenes,
  ...knowledgeScenes,
};
