import { Menu, systemPreferences } from 'electron';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import {
  mainWindow,
  mainWindowKeys,
  microphone,
  nativeBoxes,
  prefersChinese,
  setTrayLine,
} from '../shared/processWide.wiring.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { type LivingPage, pageLife } from '../shared/window/pageLife.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { isVoiceShortcut, MicrophoneGate, type MicrophoneOsStatus, type ReleaseReason } from './microphoneGate.ts';
import { createSpeechBridge } from './speechBridge.ts';
import { createNativeStartConfirm } from './startMenu.ts';

const log = logger.of('speech');
const { platform } = process;
const STATUSES: readonly string[] = ['not-determined', 'granted', 'denied', 'restricted'];

/** Also in an automated instance: what follows is only sound, and the person sees that it is on. */
async function confirmFirstUse(): Promise<boolean> {
  const zh = prefersChinese();
  const { response } = await nativeBoxes.showMessageBox(mainWindow(), {
    type: 'question',
    message: zh ? '用说话代替打字？' : 'Speak instead of typing?',
    detail: zh
      ? 'VeskBrell 会打开麦克风，最长录音 60 秒，然后把录音发送给 VeskBrell 服务转成文字。只有在你每次开始时才会录音，录音期间系统栏会显示。'
      : 'VeskBrell opens the microphone for up to 60 seconds and sends the recording to the VeskBrell service, which turns it into text. It records only when you start it, and the system bar shows that it does.',
    buttons: zh ? ['暂不', '允许语音输入'] : ['Not Now', 'Allow Voice Input'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  return response === 1;
}

function popup(template: Electron.MenuItemConstructorOptions[], callback: () => void): boolean {
  const window = mainWindow();
  if (window) Menu.buildFromTemplate(template).popup({ window, callback });
  return window !== null;
}

function osStatus(): MicrophoneOsStatus {
  if (platform !== 'darwin' && platform !== 'win32') return 'not-applicable';
  const status = systemPreferences.getMediaAccessStatus('microphone');
  return STATUSES.includes(status) ? (status as MicrophoneOsStatus) : 'unknown';
}

export interface DesktopSpeechHub {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  userToken(): string;
  onSessionEnded(listener: () => void): unknown;
  sendToRenderer(channel: string, payload: unknown): void;
}

export function openDesktopSpeech({ store, userToken, onSessionEnded, sendToRenderer }: DesktopSpeechHub) {
  const gate = new MicrophoneGate({
    store,
    osStatus,
    confirmFirstUse,
    log,
    confirmStart: createNativeStartConfirm({ popup, platform, prefersChinese, log }),
    askOs: async () => platform !== 'darwin' || systemPreferences.askForMediaAccess('microphone'),
    onState({ phase }) {
      const line = { label: 'Recording (voice input)', labelZh: '正在录音（语音输入）', mustShow: true } as const;
      setTrayLine('microphone', phase === 'recording' ? line : null);
      sendToRenderer('speech:microphoneState', { phase });
    },
    forceRelease(reason) {
      log.info(`Reloading the app window to end a microphone capture (${reason}).`);
      mainWindow()?.webContents.reload();
    },
  });
  // What one person had begun to say is none of the next one's.
  onSessionEnded(() => gate.reset('navigation'));
  const bridge = createSpeechBridge({ baseUrl: CORE_REQUEST_BASES.gateway, userToken });

  /** Whatever ends the page ends what it records. */
  function follow(page: LivingPage) {
    const life = pageLife(page);
    life.addEventListener('abort', () => {
      gate.reset(life.reason as ReleaseReason);
      if (!page.isDestroyed()) setImmediate(follow, page);
    });
  }

  return {
    handlers: withoutEvent({
      'speech:beginRecording': () => gate.begin(),
      'speech:endRecording': (grantId: unknown) => gate.end(grantId),
      'speech:uploadRecording': bridge.uploadRecording,
      'speech:transcribe': bridge.transcribe,
      'speech:synthesize': bridge.synthesize,
      'speech:audio': bridge.audio,
    }),
    start(window: { webContents?: unknown }): void {
      microphone.gate = gate;
      follow(window.webContents as LivingPage);
      mainWindowKeys.listen('voice', input => {
        if (!isVoiceShortcut(input, platform)) return false;
        gate.noteShortcut();
        sendToRenderer('speech:shortcut', {});
        return true;
      });
    },
    stop: () => gate.reset('window_closed'),
  };
}
