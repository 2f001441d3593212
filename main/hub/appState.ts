/** What the window shows before anything else, from facts of this computer alone. */
import { isRecord, own } from '../../shared/reading/read.ts';
import type { RendererSettings } from '../../window-contract/requests/settings.ts';
import type { AppState } from '../../window-contract/requests/window.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';

/** The gateway pairing of earlier builds is gone; the window still gets its two facts, which say "never". */
export const RETIRED_CONNECTION_STATE = 'disconnected';
export const RETIRED_PAIRING = { isPaired: false } as const;

export interface AppFacts {
  signedIn: boolean;
  userName: string | null;
  savedChats: number;
  /** How many desktop actions this build knows. */
  actionCount: number;
}

export function buildOperatingProfile({ signedIn, savedChats }: AppFacts): AppState['operatingProfile'] {
  const rest = {
    account: signedIn ? 'authenticated' : 'device-only',
    memory: signedIn ? 'cloud-memory-standby' : savedChats > 0 ? 'local-session-memory' : 'memory-unavailable',
    node: 'local-node',
    continuity: savedChats > 0 ? 'local-context' : 'limited-context',
  };
  if (signedIn) {
    return {
      operating: 'standalone-ready',
      ...rest,
      label: 'Signed In',
      detail:
        'Your account, subscription, and personal settings are ready. Local computer help will ask for permission when needed.',
    };
  }
  if (savedChats > 0) {
    return {
      operating: 'standalone-ready',
      ...rest,
      label: 'Local Chat Ready',
      detail: 'You can review saved chats now. Sign in when you want personal memory and account limits.',
    };
  }
  return {
    operating: 'setup-required',
    ...rest,
    label: 'Setup Needed',
    detail:
      'VeskBrell can keep your chats here, but it needs one quick setup step before it can help across your computer and browser.',
  };
}

export function buildAccountSummary({ signedIn, userName }: AppFacts): AppState['accountSummary'] {
  if (!signedIn) {
    return {
      mode: 'guest',
      label: 'Device-only',
      detail: 'You can look around locally, but sign-in unlocks personal memory and safer computer help.',
    };
  }
  return {
    mode: 'authenticated',
    label: userName === null ? 'Authenticated' : `Signed in as ${userName}`,
    detail: 'Your VeskBrell account is ready. Plan limits and personal memory can be applied automatically.',
  };
}

export function buildMemorySummary({ signedIn, savedChats }: AppFacts): AppState['memorySummary'] {
  if (signedIn) {
    return {
      mode: 'cloud-standby',
      label: 'Account Memory Ready',
      detail: 'Your account memory can be used by signed-in VeskBrell features.',
    };
  }
  if (savedChats === 0) {
    return {
      mode: 'unavailable',
      label: 'No Saved Context Yet',
      detail: 'Start a chat and VeskBrell will keep useful local context here.',
    };
  }
  const detail =
    savedChats === 1
      ? '1 saved chat is available on this computer.'
      : `${savedChats} saved chats are available on this computer.`;
  return { mode: 'local-only', label: 'Local Session Memory', detail };
}

export function buildNodeSummary({ actionCount }: AppFacts): AppState['nodeSummary'] {
  return {
    mode: 'local-desktop',
    label: `Computer Helper Installed (${actionCount} actions)`,
    detail: 'VeskBrell is installed here. Sign in and approve permissions before sensitive actions.',
  };
}

export function buildNextActionSummary({ signedIn, savedChats }: AppFacts): AppState['nextActionSummary'] {
  if (signedIn) {
    return {
      action: 'run-node-work',
      label: 'Ask VeskBrell',
      detail: 'Your account is ready. Describe what you want done in normal language.',
    };
  }
  if (savedChats > 0) {
    return {
      action: 'resume-local-work',
      label: 'Open Saved Chats',
      detail: 'You can review what you were doing, then sign in when you want synced personal memory.',
    };
  }
  // The window offers sign-in under this key.
  return {
    action: 'pair-gateway',
    label: 'Sign In',
    detail: 'Sign in once so VeskBrell can apply your plan, devices, and long-term memory.',
  };
}

export interface AppStateOptions {
  identity(): { deviceId: string; publicKeyPem: string };
  settings: Pick<KeyValueStore, 'get' | 'trouble'>;
  chat: Pick<KeyValueStore, 'get' | 'trouble'>;
  userToken(): string;
  getSettings(): RendererSettings;
  actionCount: number;
}

export function createAppState({ identity, settings, chat, userToken, getSettings, actionCount }: AppStateOptions) {
  function readFacts(): AppFacts {
    const user = settings.get('userInfo');
    const named = (key: string) => {
      const name = isRecord(user) ? own(user, key) : null;
      return typeof name === 'string' && name.trim() !== '' ? name : null;
    };
    const sessions = chat.get('sessions');
    return {
      signedIn: userToken() !== '',
      userName: named('name') ?? named('username'),
      savedChats: Array.isArray(sessions) ? sessions.length : 0,
      actionCount,
    };
  }

  function handleGetState(): AppState {
    const facts = readFacts();
    const { deviceId, publicKeyPem } = identity();
    const storageTrouble = settings.trouble() ?? chat.trouble();
    return {
      identity: { deviceId, publicKeyPem, privateKeyPem: '' },
      pairing: { ...RETIRED_PAIRING },
      connectionState: RETIRED_CONNECTION_STATE,
      settings: getSettings(),
      operatingProfile: buildOperatingProfile(facts),
      accountSummary: buildAccountSummary(facts),
      memorySummary: buildMemorySummary(facts),
      nodeSummary: buildNodeSummary(facts),
      nextActionSummary: buildNextActionSummary(facts),
      ...(storageTrouble && { storageTrouble }),
    };
  }
  return { handlers: { 'app:getState': handleGetState } };
}
