import type { Bilingual } from '../../../shared/bilingual.ts';
import type { LocalRunnerStatus } from '../../../window-contract/requests/runner/runnerHost.ts';
import type { TrayLine } from '../../shared/native/tray.ts';
import type { LocalRunnerLifecycle } from './lifecycle.ts';

const TEXTS: Readonly<Record<LocalRunnerLifecycle, Bilingual>> = {
  stopped: { zh: '本机执行器：已停止，点击重新启动', en: 'Local Runner: stopped. Click to start it' },
  not_installed: { zh: '本机执行器：未安装', en: 'Local Runner: not installed' },
  unsupported_platform: { zh: '本机执行器：此系统不支持', en: 'Local Runner: not available on this system' },
  starting: { zh: '本机执行器：正在启动', en: 'Local Runner: starting' },
  restarting: { zh: '本机执行器：正在重新启动', en: 'Local Runner: restarting' },
  running: { zh: '本机执行器：运行中', en: 'Local Runner: running' },
  degraded: { zh: '本机执行器：没有响应，点击重新启动', en: 'Local Runner: not responding. Click to restart it' },
  crash_loop: { zh: '本机执行器：多次启动失败，点击重试', en: 'Local Runner: could not start. Click to try again' },
  incompatible: { zh: '本机执行器：版本不兼容', en: 'Local Runner: incompatible version' },
};
const CAN_RESTART: readonly string[] = ['crash_loop', 'stopped', 'degraded'];

export function trayLineOf({ lifecycle, runnerVersion }: LocalRunnerStatus, restart: () => void): TrayLine {
  const { zh, en } = TEXTS[lifecycle];
  const version = lifecycle === 'running' && runnerVersion ? ` (${runnerVersion})` : '';
  return {
    label: en + version,
    labelZh: zh + version,
    ...(CAN_RESTART.includes(lifecycle) && { onClick: restart }),
  };
}
