export const runnerWords = {
  runner: { zh: '本机执行器', en: 'Local Runner' },
  about: { zh: '在你添加的文件夹里读写文件、运行命令', en: 'Works with files and runs commands in your folders' },
  connected: { zh: '已连接', en: 'connected' },
  notConnected: { zh: '未连接', en: 'not connected' },
  notRunning: { zh: '本机执行器没有运行。', en: 'The Local Runner isn’t running.' },
  restart: { zh: '重新启动', en: 'Restart' },
  startIt: { zh: '启动', en: 'Start' },
  version: { zh: (version: string) => `版本 ${version}`, en: (version: string) => `Version ${version}` },
  /** Its code stands behind it. */
  unknownReason: {
    zh: '如果重新启动仍然无效，请把这个代码发给支持人员：',
    en: 'If starting it again doesn’t help, send this code to support:',
  },
  goOn: { zh: '继续', en: 'Go on' },
  onlyRefused: { zh: '现在只能拒绝高风险操作，不能批准。', en: 'Anything of high risk can only be refused now.' },
} as const;

/** Of this computer, where the state of the Local Runner says too little. */
export const readinessWords = {
  ready: { zh: '已就绪：Vesk 可以在这里工作', en: 'Ready: VeskBrell can work here' },
  away: { zh: '现在收不到任务', en: 'Tasks can’t reach it right now' },
  notNow: { zh: 'Vesk 现在不能在这里工作', en: 'VeskBrell can’t work here now' },
  unsupported_platform: {
    zh: '在这个系统上，Vesk 不在文件夹里工作',
    en: 'On this system VeskBrell doesn’t work in folders',
  },
  inCloud: { zh: '任务在云端执行，不在这里', en: 'Tasks run in the cloud, not here' },
  paused: {
    zh: '需要更新，任务已暂停。更新完成后可以继续。',
    en: 'Tasks are waiting for an update. They can go on once it’s installed.',
  },
} as const;

export const abilityWords = {
  cloud: { zh: '接收云端任务', en: 'Tasks from the cloud' },
  connected: { zh: '可以接收', en: 'Available' },
  notConnected: { zh: '现在无法接收', en: 'Not available right now' },
  isolation: { zh: '命令隔离', en: 'Isolation of commands' },
  strong: { zh: '强隔离', en: 'Strong' },
  on: { zh: '已启用', en: 'On' },
  off: { zh: '不可用', en: 'Not available' },
  notReported: { zh: '未报告', en: 'Not reported' },
} as const;

/** By lifecycle. */
export const lifecycleWords = {
  stopped: { zh: '已停止', en: 'Stopped' },
  not_installed: { zh: '未安装', en: 'Not installed' },
  unsupported_platform: { zh: '此系统不支持', en: 'Not available on this system' },
  starting: { zh: '正在启动…', en: 'Starting…' },
  restarting: { zh: '正在重新启动…', en: 'Starting again…' },
  running: { zh: '运行中', en: 'Running' },
  degraded: { zh: '没有响应', en: 'Not responding' },
  crash_loop: { zh: '多次启动失败', en: 'Could not be started' },
  incompatible: { zh: '版本不兼容，请更新 VeskBrell', en: 'Incompatible version. Please update VeskBrell' },
} as const;

/** What a person can make of the reason. Any other one is shown as its code. */
export const reasonWords = {
  runner_stale_unhealthy_running: {
    zh: '之前的执行器没有响应，也没有退出。请结束它或重启电脑，然后再次启动。',
    en: 'An earlier Local Runner isn’t responding and won’t quit. End it or restart the computer, then start it again.',
  },
  runner_already_running: {
    zh: '之前的执行器仍在运行，但无法联系。请结束它或重启电脑，然后再次启动。',
    en: 'An earlier Local Runner is still there and can’t be reached. End it or restart the computer, then start it again.',
  },
  runner_stale_code_running: {
    zh: '旧版本的执行器仍在运行。请等它完成，然后再次启动。',
    en: 'An older Local Runner is still working. Wait until it’s done, then start it again.',
  },
  runner_integrity_failed: {
    zh: '它的文件被改动过，因此没有启动。请重新安装 VeskBrell。',
    en: 'Its files have been changed, so it wasn’t started. Please install VeskBrell again.',
  },
  feature_disabled: { zh: '已在启动设置中关闭。', en: 'It was turned off for this session.' },
} as const;
