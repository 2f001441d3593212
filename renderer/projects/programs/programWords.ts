export const programWords = {
  output: { zh: '输出', en: 'Output' },
  atWork: { zh: '正在这台电脑上工作', en: 'Running on this computer' },
  atWorkFree: { zh: '正在这台电脑上工作，不受沙箱限制', en: 'Running on this computer, outside the sandbox' },
  waitsForYou: { zh: '这台电脑上的工作在等你回答', en: 'The work on this computer waits for your answer' },
  broken: { zh: '这台电脑上的工作中断了', en: 'The work on this computer broke off' },
  brokenAbout: {
    zh: '本机执行器停止了。没有完成的部分可能已丢失。',
    en: 'The Local Runner stopped. What wasn’t finished may be lost.',
  },
  startRunner: { zh: '重新启动本机执行器', en: 'Start it again' },
  preparing: { zh: '正在准备文件夹', en: 'Getting the folder ready' },
  stop: { zh: '停止', en: 'Stop' },
  notStopped: { zh: '没有停止，请再试一次。', en: 'It wasn’t stopped. Please try again.' },
  goOn: { zh: '继续', en: 'Carry on' },
  notResumed: { zh: '没有继续。', en: 'It couldn’t be resumed.' },
  serve: { zh: '启动服务…', en: 'Start a server…' },
  serveTitle: { zh: '启动项目自己的服务', en: 'Start the project’s own server' },
  serveAbout: {
    zh: '它在项目的文件夹里运行，页面显示在对话旁边。',
    en: 'It runs in the project’s folder, and its pages show beside the chat.',
  },
  serveVerb: { zh: '启动', en: 'Start' },
  command: { zh: '命令', en: 'Command' },
  inFolder: { zh: '子文件夹（可选）', en: 'Subfolder (optional)' },
  notServed: { zh: '没有启动。', en: 'It couldn’t be started.' },
  none: { zh: '还没有输出。', en: 'No output yet.' },
  nothing: { zh: '没有输出。', en: 'No output.' },
  hidden: {
    zh: '没有可显示的输出。',
    en: 'There is no output to show.',
  },
  unknown: { zh: '这台电脑上没有这个任务。', en: 'This computer doesn’t know this task.' },
  exited: { zh: (code: number) => `已结束，代码 ${code}`, en: (code: number) => `Ended with code ${code}` },
} as const;

/** By the state of a program. */
export const programStates = {
  running: { zh: '运行中', en: 'Running' },
  exited: { zh: '已结束', en: 'Ended' },
  cancelled: { zh: '已停止', en: 'Stopped' },
  timed_out: { zh: '超时，已停止', en: 'Stopped: it took too long' },
  spawn_failed: { zh: '无法启动', en: 'Could not be started' },
  network_violation: { zh: '因访问网络被停止', en: 'Stopped: it tried to use the network' },
  outcome_unknown: { zh: '结果未知', en: 'Unknown how it ended' },
  killed_on_recovery: { zh: '重新启动时已停止', en: 'Stopped by a restart' },
  lost: { zh: '已失去联系', en: 'Out of reach' },
} as const;

export const aheadWords = {
  title: { zh: '提前允许', en: 'Allow ahead' },
  about: {
    zh: '任务在这些位置工作时不再逐次询问你。任务结束后失效。',
    en: 'There the task works without asking you each time, until it ends.',
  },
  places: { zh: '位置', en: 'Places' },
  placesHint: {
    zh: '留空表示整个文件夹。用逗号分隔，例如 docs/**',
    en: 'Empty for the whole folder. Separated by commas, such as docs/**',
  },
  operations: { zh: '可以', en: 'It may' },
  verb: { zh: '允许…', en: 'Allow…' },
  notAllowed: { zh: '没有允许，请再试一次。', en: 'This wasn’t allowed. Please try again.' },
} as const;
