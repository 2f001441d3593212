/** Of projects whose files are kept by the service. */
export const cloudWords = {
  inCloud: { zh: '在云端', en: 'In the cloud' },
  archived: { zh: '已归档', en: 'Archived' },
  notSyncedHere: { zh: '没有与这台电脑上的文件夹同步', en: 'Doesn’t sync with a folder on this computer' },
  folder: { zh: (name: string) => `文件夹“${name}”`, en: (name: string) => `Folder “${name}”` },
  editsWait: {
    zh: (name: string) => `文件夹“${name}”里有未同步的改动`,
    en: (name: string) => `Edits in “${name}” wait to be synced`,
  },

  importFolder: { zh: '将文件夹复制到云端…', en: 'Copy a folder to the cloud…' },
  importAbout: {
    zh: '副本会成为云端的项目，你决定何时同步。',
    en: 'A copy becomes a project in the cloud. You decide when it syncs.',
  },
  scanning: {
    zh: (count: number) => `正在查看文件夹…${count}`,
    en: (count: number) => `Looking through the folder… ${count}`,
  },
  reading: {
    zh: (done: number, of: number) => `正在读取 ${done} / ${of}`,
    en: (done: number, of: number) => `Reading ${done} of ${of} files`,
  },
  uploading: { zh: '正在上传…', en: 'Uploading…' },
  notImported: { zh: '没有导入。', en: 'The folder wasn’t imported.' },
  notSynced: { zh: '没有同步，文件没有变化。', en: 'Nothing was synced, and no file has changed.' },
  sync: { zh: '同步', en: 'Sync' },
  synced: { zh: (when: string) => `上次同步：${when}`, en: (when: string) => `Last synced ${when}` },
  waits: { zh: '文件夹里有新的改动。', en: 'There are new edits in the folder.' },
  away: {
    zh: (name: string) => `文件夹“${name}”不在原处`,
    en: (name: string) => `The folder “${name}” isn’t in its place`,
  },
  awayAbout: {
    zh: '文件夹不在原处。它的磁盘可能没有连接。如果文件夹被移动过，或是从备份恢复的，请重新导入。',
    en: 'The folder isn’t in its place. Its disk may not be connected. If it was moved or came back from a backup, import it again.',
  },
  behind: {
    zh: '项目最近的改动没有存进文件夹。请检查文件夹还在原处、磁盘有空间、其中的文件没有在别的程序里打开；下次改动时会一起存入。',
    en: 'The last changes to the project couldn’t be saved in the folder. Check that it is in its place, that its disk has room, and that none of its files is open in another program: they come with the next change.',
  },
  kept: {
    zh: (count: number) => `${count} 个文件在文件夹和项目里都改过。文件夹保留了你的版本；同步后，项目里两个版本都有。`,
    en: (count: number) =>
      count === 1
        ? 'One file was changed both here and in the project. The folder has kept yours: sync it, and the project has both versions.'
        : `${count} files were changed both here and in the project. The folder has kept yours: sync them, and the project has both versions.`,
  },
  unheld: {
    zh: (count: number) => `${count} 个文件只在项目里，因为 Windows 存不了这样的名称。在项目里改名后就会存入文件夹。`,
    en: (count: number) =>
      count === 1
        ? 'One file is in the project only, because Windows can’t hold its name. Rename it there, and the folder gets it.'
        : `${count} files are in the project only, because Windows can’t hold their names. Rename them there, and the folder gets them.`,
  },
  syncing: { zh: '与文件夹同步', en: 'Syncing with the folder' },
  stopSync: { zh: '停止同步', en: 'Stop syncing' },
  stopSyncAbout: {
    zh: '停止后，文件夹和项目都保持现在的样子。',
    en: 'Once it stops, the folder and the project both stay as they are.',
  },
  truncated: {
    zh: '文件太多，只同步了前 2000 个。',
    en: 'There are too many files: only the first 2,000 were synced.',
  },
  unnamed: {
    zh: (count: number) => `${count} 个文件或文件夹的名称是乱码，没有同步。改名后再同步即可。`,
    en: (count: number) =>
      count === 1
        ? 'One item was left out because its name can’t be read. Give it a new name and sync again.'
        : `${count} items were left out because their names can’t be read. Give them new names and sync again.`,
  },
  conflicts: {
    zh: (count: number) => `${count} 个文件在两边都改过。两个版本都留在项目里。`,
    en: (count: number) =>
      count === 1
        ? 'One file was changed in both places. The project has both versions.'
        : `${count} files were changed in both places. The project has both versions.`,
  },
  keptDeleted: {
    zh: (count: number) => `${count} 个文件在文件夹里删除了，但在项目里改过，所以项目保留了它们。`,
    en: (count: number) =>
      count === 1
        ? 'One file was deleted in the folder but changed in the project, which has kept it.'
        : `${count} files were deleted in the folder but changed in the project, which has kept them.`,
  },
  look: { zh: '查看文件', en: 'Look at the files' },

  planned: { zh: '等你确认的改动', en: 'Changes that wait for you' },
  changes: { zh: '计划的改动', en: 'Planned changes' },
  view: { zh: '查看', en: 'View' },
  apply: { zh: '应用', en: 'Apply' },
  leave: { zh: '放弃', en: 'Leave as it is' },
  broken: {
    zh: (path: string, line: number) => `${path} 第 ${line} 行会有语法错误：`,
    en: (path: string, line: number) => `${path} would have a mistake in line ${line}:`,
  },
  applied: { zh: '已应用到项目。', en: 'The project has them now.' },
  left: { zh: '项目保持原样。', en: 'The project stays as it is.' },
  conflicted: {
    zh: '这些文件之后又被改动过，所以什么都没有改。下面是当时的计划。',
    en: 'Somebody changed these files since, so nothing was changed. This is what was planned:',
  },
  seeNow: { zh: '查看现在的文件', en: 'See the files as they are now' },
  notDecided: { zh: '没有成功，请再试一次。', en: 'That didn’t work. Please try again.' },
  planChanged: {
    zh: '计划已经更新，请看过之后再决定。',
    en: 'The plan has changed since. Please look at it again before you decide.',
  },
  effect: {
    zh: (effect: string) => (effect === 'create' ? '新增' : effect === 'read' ? '读取' : '更改'),
    en: (effect: string) => (effect === 'create' ? 'New' : effect === 'read' ? 'Read' : 'Changed'),
  },
  question: { zh: (name: string) => `要更改项目“${name}”吗？`, en: (name: string) => `Change the project “${name}”?` },

  rules: { zh: '项目规则', en: 'Project rules' },
  rulesAbout: { zh: 'Vesk 在这个项目里会遵守它们。', en: 'The assistant keeps to them in this project.' },
  ruleChanged: {
    zh: '这条规则刚在别处改过。你写的内容还在这里，保存后会成为另一条规则。',
    en: 'This rule was changed elsewhere. What you wrote is still here, and becomes a rule of its own when you save it.',
  },
  newRule: { zh: '新规则', en: 'New rule' },
  addRule: { zh: '添加', en: 'Add' },
  change: { zh: '修改', en: 'Change' },
  save: { zh: '保存', en: 'Save' },
  forget: { zh: '删除', en: 'Delete' },
  noRules: { zh: '还没有规则。', en: 'No rules yet.' },
  rulesOnDevice: {
    zh: '这个项目的规则在它的文件夹里，请在那里修改。',
    en: 'The rules of this project are in its folder, and are changed there.',
  },
  notSaved: { zh: '没有保存，请再试一次。', en: 'It wasn’t saved. Please try again.' },
  wholeRules: { zh: 'Vesk 读到的全部规则', en: 'All rules, as the assistant reads them' },
  ruleFile: { zh: '规则文件', en: 'Rule file' },
  ruleFileCut: { zh: '规则文件太长，Vesk 只读开头。', en: 'Too long: the assistant reads its beginning only.' },
  ruleFileSkipped: { zh: 'Vesk 没有读这个规则文件。', en: 'The assistant doesn’t read this rule file.' },
  useAgents: {
    zh: 'CLAUDE.md 没有用到 AGENTS.md 里的规则。',
    en: 'CLAUDE.md doesn’t use the rules in AGENTS.md.',
  },
  connect: { zh: '用上它们', en: 'Use them' },

  start: { zh: '启动预览', en: 'Start the preview' },
  stop: { zh: '停止', en: 'Stop' },
  restart: { zh: '重新启动', en: 'Start again' },
  openPreview: { zh: '在浏览器中打开', en: 'Open in the browser' },
  download: { zh: '下载项目包…', en: 'Download the project…' },
  isRunning: { zh: '预览正在运行', en: 'The preview is running' },
  isStarting: { zh: '预览正在启动…', en: 'The preview is starting…' },
  isStopped: { zh: '预览已停止', en: 'The preview has stopped' },
  noPreview: { zh: '还没有启动预览。', en: 'The preview hasn’t been started yet.' },
  log: { zh: '日志', en: 'Log' },
  noLog: { zh: '还没有日志。', en: 'Nothing was logged yet.' },
  previewFailed: { zh: '没有成功，请再试一次。', en: 'That didn’t work. Please try again.' },

  promote: { zh: '转为项目…', en: 'Make it a project…' },
  promoteAbout: {
    zh: '对话会留在项目里，之后的成果都可以放进去。',
    en: 'The chat becomes part of it, and what it brings can go there.',
  },
  projectName: { zh: '项目名称', en: 'Name of the project' },
  create: { zh: '创建', en: 'Create' },
  cancel: { zh: '取消', en: 'Cancel' },
  adopt: { zh: '放入项目', en: 'Add to the project' },
  adopting: { zh: '正在放入项目…', en: 'Adding to the project…' },
  adopted: { zh: '已放入项目', en: 'In the project' },
  inLibrary: { zh: '已保存到成果库', en: 'Saved in your library' },
  inFolder: { zh: '已放入项目的文件夹', en: 'In the project’s folder' },
  cloudCopyOnly: {
    zh: '只在云端有副本，还没有写入项目的文件夹',
    en: 'Only in the cloud so far, not in the project’s folder',
  },
  declined: { zh: '没有放入项目', en: 'Left out of the project' },
  failed: { zh: '未能放入项目', en: 'It couldn’t be added to the project' },
} as const;

/** Why a chat did not become a project. */
export const promotionWords = {
  conversation_in_project: { zh: '这个对话已经属于一个项目。', en: 'This chat already belongs to a project.' },
  run_active: {
    zh: 'Vesk 还在回答。请等它完成。',
    en: 'The assistant is still answering. Please wait until it’s done.',
  },
  project_unavailable: { zh: '这个项目已不可用。', en: 'The project is no longer available.' },
  stale: { zh: '对话刚被改动过，请再试一次。', en: 'The chat has just changed. Please try again.' },
  source_missing: { zh: '这个对话已不存在。', en: 'This chat no longer exists.' },
  invalid_request: { zh: '请换一个名称。', en: 'Please choose another name.' },
  retryable: { zh: '服务暂时没有回应，请再试一次。', en: 'The service didn’t answer. Please try again.' },
  unknown: { zh: '没有创建项目。', en: 'The project wasn’t created.' },
} as const;

const noLonger = {
  zh: '这个项目已不再与这个文件夹同步。',
  en: 'The project no longer syncs with this folder.',
} as const;
/** Why a folder was not read or taken, by the code of the refusal. */
export const folderRefusals = {
  core_unreachable: {
    zh: '服务没有回应，不确定是否已收到这个文件夹。请再试一次，不会重复。',
    en: 'The service didn’t answer, so it may or may not have the folder. Try again: nothing arrives twice.',
  },
  local_folder_too_broad: {
    zh: '请选择一个项目文件夹，不要选整个磁盘或个人文件夹。',
    en: 'Choose a project folder, not your home folder or a whole disk.',
  },
  local_folder_invalid: {
    zh: '找不到所选的文件夹。',
    en: 'The chosen folder isn’t there.',
  },
  local_folder_unavailable: {
    zh: '找不到这个文件夹。它可能被移动、改名，或者磁盘没有连接。',
    en: 'The folder isn’t there. It may have been moved or renamed, or its disk is not connected.',
  },
  local_folder_moved: {
    zh: '这里现在是另一个文件夹。如果要用它，请重新导入。',
    en: 'Another folder is in its place now. If that is the right one, import it again.',
  },
  local_folder_changing: {
    zh: '文件夹正在改动，请稍后再试。',
    en: 'The folder is being changed right now. Try again in a moment.',
  },
  local_folder_not_on_this_device: {
    zh: '这个项目没有与这台电脑上的文件夹同步。',
    en: 'The project doesn’t sync with a folder on this computer.',
  },
  local_import_binding_revoked: noLonger,
  local_import_not_local_project: noLonger,
  project_workspace_archived: {
    zh: '项目已归档，不再与文件夹同步。',
    en: 'The project is archived and no longer syncs with its folder.',
  },
  project_workspace_not_found: { zh: '这个项目已不存在。', en: 'The project no longer exists.' },
  local_import_in_progress: {
    zh: '另一个文件夹正在导入，请等它完成。',
    en: 'Another folder is being imported. Wait until that is done.',
  },
  local_import_gitignore_too_long: {
    zh: '适用于它的 .gitignore 规则太多，无法判断哪些文件不该上传，所以什么都没有上传。',
    en: 'Too many .gitignore rules apply to it to tell which files must stay here, so nothing was uploaded.',
  },
  local_import_file_unreadable: {
    zh: '里面有文件不能读取，请检查它的权限。',
    en: 'A file in it can’t be read. Check who may open it.',
  },
} as const;
