import { SINGLE_FILE_KINDS } from '../../core-contracts/run-step-facts/routeDecision.ts';
import type { Bilingual } from '../fact-forms/forms.ts';

const KIND_WORDS: Readonly<Record<(typeof SINGLE_FILE_KINDS)[number], Bilingual>> = {
  web_page: { zh: '网页', en: 'web page' },
  poster: { zh: '海报', en: 'poster' },
  menu: { zh: '菜单', en: 'menu' },
  document: { zh: '文档', en: 'document' },
  slides: { zh: '演示文稿', en: 'slides' },
  chart: { zh: '图表', en: 'chart' },
};

const singleFile = (outcome: 'kept' | 'override') =>
  SINGLE_FILE_KINDS.flatMap((kind): [string, Bilingual][] => {
    const { zh, en } = KIND_WORDS[kind];
    return [
      [
        `single_file_mode:${outcome}:${kind}`,
        {
          zh: `将${zh}生成为单个文件，并写入绑定的文件夹`,
          en: `Creating the ${en} as a single file for the bound folder`,
        },
      ],
      [
        `single_file_mode:${outcome}:${kind}_library`,
        { zh: `将${zh}生成为单个文件，并保存到成果库`, en: `Creating the ${en} as a single file for your library` },
      ],
    ];
  });

/** The line that opens a run whose route a rule shaped; the key is rule, outcome and reason, joined by colons. */
export const ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TEXT: Readonly<Record<string, Bilingual>> = Object.freeze({
  'bound_project_generation:override:': {
    zh: '此对话已绑定项目，内容将生成到项目中',
    en: 'This conversation is bound to a project, so the result goes into the project',
  },
  'bound_project_generation:kept:project_read_only': {
    zh: '项目为只读，内容不会写入项目',
    en: 'The project is read-only, so nothing is written into it',
  },
  'bound_project_generation:kept:chat_inline_requested': {
    zh: '按你的要求，直接在对话中回答',
    en: 'Answering in the chat, as you asked',
  },
  'bound_project_generation:kept:composer_mode_artifact_create': {
    zh: '按你选择的模式，单独生成成果',
    en: 'Creating a separate artifact, as the selected mode says',
  },
  'bound_project_generation:kept:one_off_artifact': {
    zh: '这是一次性的成果，将单独生成',
    en: 'Creating this one-off artifact separately from the project',
  },
  'bound_project_generation:kept:standalone_reference': {
    zh: '你提到的是独立成果，将在项目之外处理',
    en: 'You referred to a separate artifact, so this stays outside the project',
  },
  'bound_project_generation:kept:project_edit_unavailable': {
    zh: '项目编辑暂不可用，将单独生成成果',
    en: 'Project editing is unavailable, so a separate artifact is created',
  },
  'bound_folder_file_ops:override:': {
    zh: '将在绑定的文件夹中处理文件',
    en: 'Working on the files in the bound folder',
  },
  'bound_folder_file_ops:folder_required:': {
    zh: '处理这些文件需要先绑定文件夹',
    en: 'Bind a folder first to work on these files',
  },
  'followup_resume:resume:': { zh: '继续之前的任务', en: 'Continuing the earlier task' },
  'local_reference_routing:bind_required:folder_reference': {
    zh: '你提到了本机文件夹，需要先绑定它',
    en: 'You referred to a folder on this computer: bind it first',
  },
  'local_reference_routing:bind_required:folder_intent': {
    zh: '这项工作需要先绑定一个本机文件夹',
    en: 'This needs a folder on this computer: bind one first',
  },
  'local_reference_routing:bind_required:reselect': {
    zh: '请重新选择要使用的文件夹',
    en: 'Select the folder to use again',
  },
  'local_reference_routing:project_override:folder_reference': {
    zh: '将在你提到的文件夹所属的项目中处理',
    en: 'Working in the project of the folder you referred to',
  },
  'local_reference_routing:document_override:attachment_analysis': {
    zh: '将分析你附加的文件',
    en: 'Analysing the files you attached',
  },
  'local_reference_routing:agent_task_override:attachment_over_budget': {
    zh: '附件内容较多，将作为任务分步处理',
    en: 'The attachments are large, so they are worked through step by step as a task',
  },
  ...Object.fromEntries([...singleFile('kept'), ...singleFile('override')]),
});
