export const folderWords = {
  folders: { zh: '文件夹', en: 'Folders' },
  about: {
    zh: 'Vesk 可以在这些文件夹里读写文件和运行命令。文件留在这台电脑上。',
    en: 'Here the assistant may read and change files and run commands. The files stay on this computer.',
  },
  none: { zh: '还没有添加文件夹。', en: 'No folders yet.' },
  add: { zh: '添加文件夹…', en: 'Add a folder…' },
  another: { zh: '其他文件夹…', en: 'Another folder…' },
  aFolder: { zh: '文件夹', en: 'A folder' },
  youSee: { zh: '每处改动你都看得到', en: 'You see each change' },
  worksIn: { zh: (name: string) => `在 ${name} 中工作`, en: (name: string) => `Works in ${name}` },
  folder: { zh: '文件夹', en: 'Folder' },
  notSeen: { zh: '这个对话看不到该文件夹。', en: 'This chat doesn’t see the folder.' },
  startIn: { zh: (name: string) => `在 ${name} 中开始对话`, en: (name: string) => `Start a chat in ${name}` },
  noneHere: { zh: '这里还没有文件夹', en: 'No folder is open here yet' },
  /** Where none can be added. */
  noProject: { zh: '这个对话不属于任何项目。', en: 'This chat isn’t part of a project.' },
  chooseOne: { zh: '选择文件夹…', en: 'Choose a folder…' },
  newChat: { zh: '在这里开始对话', en: 'New chat here' },
  notStarted: { zh: '没有创建对话，请再试一次。', en: 'The chat couldn’t be created. Please try again.' },
  settings: { zh: '权限', en: 'Permissions' },
  onlyHere: {
    zh: '服务端还不知道这个文件夹，因此对话暂时不能在这里工作。请重新选择它。',
    en: 'The service doesn’t know this folder yet, so chats can’t work here. Please choose it again.',
  },
  away: {
    zh: '这个文件夹不在原处，因此对话不能在这里工作。请重新接上它的磁盘；如果它被移动或恢复过，请重新选择它。',
    en: 'The folder isn’t in its place, so chats can’t work here. Plug in its disk again or, if it was moved or restored, choose it again.',
  },
  revoked: {
    zh: '服务端已移除这个文件夹，因此对话不能在这里工作。请重新选择它。',
    en: 'The service has removed this folder, so chats can’t work here. Please choose it again.',
  },
  outdated: {
    zh: 'VeskBrell 记录的文件夹与这里的不一致，对话暂时不能在这里工作。请重新选择它。',
    en: 'VeskBrell’s record of this folder is out of date, so chats can’t work here. Please choose it again.',
  },
  notHere: { zh: '不在这台电脑上', en: 'Not on this computer' },
  filesIn: {
    zh: (count: number) => `${count} 个文件`,
    en: (count: number) => (count === 1 ? 'One file' : `${count} files`),
  },
  choose: { zh: '重新选择…', en: 'Choose it again…' },

  preset: { zh: '可以做什么', en: 'What it may do' },
  newFolders: { zh: '以后添加的文件夹', en: 'In folders you add from now on' },
  approval: { zh: '何时询问你', en: 'When it asks you' },
  network: { zh: '命令可以联网', en: 'Network for commands' },
  hosts: { zh: '允许的网站', en: 'Allowed hosts' },
  hostsHint: { zh: '用逗号分隔，例如 api.example.com', en: 'Separated by commas, such as api.example.com' },
  save: { zh: '保存', en: 'Save' },
  rules: { zh: '记住的答复', en: 'Remembered answers' },
  previewsByThemselves: { zh: '自动启动的预览', en: 'Previews that start by themselves' },
  previewOfFiles: { zh: '显示文件', en: 'Showing its files' },
  notForgotten: { zh: '没有删除，请再试一次。', en: 'It is still remembered. Please try again.' },
  forget: { zh: '删除', en: 'Forget' },
  allow: { zh: '允许', en: 'Allow' },
  ask: { zh: '询问', en: 'Ask' },
  deny: { zh: '拒绝', en: 'Refuse' },
  notHonoured: {
    zh: '本机执行器的版本较旧，只采用了最接近的权限。',
    en: 'This older Local Runner applied the closest permissions it supports.',
  },

  remove: { zh: '移除文件夹', en: 'Remove the folder' },
  removeAbout: {
    zh: 'Vesk 不能再使用它。文件不会被删除。',
    en: 'The assistant can no longer use it. No file is deleted.',
  },
  removeVerb: { zh: '移除', en: 'Remove' },
  removeQuestion: {
    zh: (name: string) => `要移除“${name}”吗？`,
    en: (name: string) => `Remove “${name}”?`,
  },
  /** Asked once the folder is removed. */
  forgetQuestion: {
    zh: '也删除为撤销保留的旧版本吗？',
    en: 'Delete the earlier versions kept for undo, too?',
  },
  forgetAgain: { zh: '旧版本没有删除。再试一次？', en: 'They weren’t deleted. Try again?' },
  forgetAbout: {
    zh: '之后不能再撤销 Vesk 在这个文件夹里的改动。现在的文件不受影响。',
    en: 'What the assistant changed in this folder can’t be undone then. Your files stay as they are now.',
  },
  forgetVerb: { zh: '删除旧版本', en: 'Delete them' },
  refused: { zh: '没有更改。', en: 'Nothing was changed.' },
} as const;

export const presetWords = {
  read_only: { zh: '只读', en: 'Read only' },
  project_work: { zh: '读取和编辑', en: 'Read and edit' },
  auto: { zh: '自动', en: 'By itself' },
  strong_isolation: { zh: '在副本里工作', en: 'Work in a copy' },
  full_access_per_task: { zh: '每个任务可申请离开沙箱', en: 'Each task may ask to leave the sandbox' },
  full_access: { zh: '完全访问', en: 'Full access' },
  custom: { zh: '自定义', en: 'Your own choice' },
} as const;

export const presetDetails = {
  read_only: { zh: '只查看文件。', en: 'Only looks at files.' },
  project_work: {
    zh: '可以更改文件；要离开文件夹时会询问你。',
    en: 'Changes files, and asks before it leaves the folder.',
  },
  auto: {
    zh: '只在高风险时询问你，可以下载软件包。',
    en: 'Asks only when the risk is high, and may download packages.',
  },
  strong_isolation: { zh: '你确认后，更改才会进入文件夹。', en: 'Changes come into the folder once you confirm them.' },
  full_access_per_task: { zh: '你在系统确认框中决定。', en: 'You decide in a system dialog.' },
  full_access: { zh: '不受沙箱保护，也不询问你。', en: 'Without the sandbox, and without asking you.' },
} as const;

export const approvalWords = {
  every_step: { zh: '每一步', en: 'At every step' },
  workspace_auto: { zh: '要离开文件夹时', en: 'When it leaves the folder' },
  auto: { zh: '只在高风险时', en: 'Only when the risk is high' },
  never_ask: { zh: '从不', en: 'Never' },
} as const;

export const networkWords = {
  off: { zh: '关闭', en: 'Off' },
  package_registries: { zh: '仅软件包来源', en: 'Package sources only' },
  allowlist: { zh: '仅允许的网站', en: 'Allowed hosts only' },
  on: { zh: '不限', en: 'Unrestricted' },
} as const;

/** Answers the question above it. What that means stands below. */
export const policyWords = {
  local_project_cloud_model: { zh: '每一步需要的内容', en: 'What a step needs' },
  local_project_minimal_context: { zh: '只有最小的片段', en: 'Only the smallest excerpts' },
  strict_local: { zh: '都不能离开', en: 'Nothing' },
} as const;

export const dataWords = {
  leaves: { zh: '哪些内容可以离开这台电脑', en: 'What may leave this computer' },
  noModel: {
    zh: '这台电脑上还没有设置模型，Vesk 暂时不能在这里工作。可以在“概览”中设置。',
    en: 'No model is set up on this computer, so the assistant can’t work here yet. You can set one up under Overview.',
  },
} as const;

/** By code, where the person can do something about it. */
export const folderProblems = {
  binding_path_home: {
    zh: '不能添加整个个人文件夹。请选择其中的一个文件夹。',
    en: 'Your whole home folder can’t be added. Please choose a folder inside it.',
  },
  binding_path_protected: {
    zh: '系统和密钥所在的文件夹不能添加。',
    en: 'System folders and folders that contain keys can’t be added.',
  },
  binding_root_unavailable: {
    zh: '这个文件夹不在原处。请重新接上它的磁盘，或重新选择文件夹。',
    en: 'The folder isn’t in its place. Plug in its disk again, or choose the folder again.',
  },
  projects_root_unavailable: {
    zh: '存放新项目文件夹的位置不在原处。请重新接上它的磁盘，或选择其他位置。',
    en: 'The place for new project folders isn’t there. Plug in its disk again, or choose another place.',
  },
  migrate_target_invalid: {
    zh: '请选择项目现有文件夹以外的文件夹。',
    en: 'Choose a folder that neither holds the project’s present one nor lies in it.',
  },
  migrate_target_missing: {
    zh: '找不到所选的文件夹。',
    en: 'The chosen folder isn’t there.',
  },
  runner_unavailable: {
    zh: '本机执行器没有运行。可以在“概览”中启动它。',
    en: 'The Local Runner isn’t running. You can start it under Overview.',
  },
  preset_backend_unavailable: {
    zh: '这台电脑不支持在副本里工作。',
    en: 'Working in a copy isn’t possible on this computer.',
  },
  policy_full_access_automation_context: {
    zh: '这个窗口由程序操控，因此不能放宽权限。',
    en: 'This window is being controlled by a program, so permissions can’t be widened.',
  },
} as const;

/** By what was allowed, and is not followed any more. */
export const retiredWords = {
  approval_never_ask: {
    zh: '“从不询问”已不再生效：风险高时仍会询问你。',
    en: '“Never” no longer holds: you are asked when the risk is high.',
  },
  standing_unsandboxed: {
    zh: '长期离开沙箱已不再生效：每次都会询问你。',
    en: 'Work outside the sandbox is no longer allowed for good: you are asked each time.',
  },
  rule: {
    zh: (pattern: string) => `规则“${pattern}”范围太大，已不再生效。`,
    en: (pattern: string) => `The rule “${pattern}” allows too much, and no longer holds.`,
  },
  host: {
    zh: (host: string) => `“${host}”范围太大，已不再生效。`,
    en: (host: string) => `“${host}” allows too much, and no longer holds.`,
  },
  agree: { zh: '知道了', en: 'Got it' },
} as const;
