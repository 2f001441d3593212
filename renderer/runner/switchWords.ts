export const switchWords = {
  dispatch: { zh: '在这台电脑上执行任务', en: 'Carry out tasks here' },
  dispatchAbout: {
    zh: '绑定文件夹里的任务由这台电脑执行。关闭后改在云端执行。',
    en: 'Tasks in the folders you added run on this computer. Otherwise they run in the cloud.',
  },
  keepAlive: { zh: '退出后继续工作', en: 'Continue after quitting' },
  keepAliveAbout: {
    zh: '退出 VeskBrell 后，正在进行的任务会继续。',
    en: 'Tasks already started continue after you quit VeskBrell.',
  },
  network: { zh: '命令默认联网', en: 'Commands may use the network' },
  networkAbout: { zh: '文件夹自己的规则优先', en: 'A folder’s own rules go first' },
  scripts: { zh: '用脚本操作其他应用', en: 'Scripts for other apps' },
  scriptsAbout: { zh: '备忘录、日历、Keynote 等', en: 'Notes, Calendar, Keynote and others' },
  mcp: { zh: '本机 MCP 通道', en: 'Connectors on this computer' },
  mcpAbout: {
    zh: '连接器在这台电脑上运行，并能访问你列出的端口。',
    en: 'Connectors run on this computer and can reach the ports you list.',
  },
  notYet: { zh: '执行器重新启动后生效', en: 'Not in effect until the Local Runner restarts' },
  restartNow: { zh: '现在重新启动', en: 'Restart it now' },
  notSaved: { zh: '没有保存。', en: 'This wasn’t saved.' },
  notUsable: {
    zh: '执行器的设置文件无法使用，因此没有改动。',
    en: 'The settings file of the Local Runner can’t be used, so nothing was changed.',
  },
} as const;
