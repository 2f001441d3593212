import { cloudParseScript } from '../chat/cloudParse.ts';
import { componentsWith } from '../components/componentScript.ts';
import { widget } from '../components/widgetScript.ts';
import { computer } from '../desktop-control/computerScript.ts';
import { desktop } from '../desktop-control/desktopScript.ts';
import { note } from '../knowledge/noteScript.ts';
import type { Account } from '../server/accounts.ts';
import { iso } from '../server/accounts.ts';
import { Reply } from '../server/handlers.ts';
import { phone } from '../tasks/phoneScript.ts';
import { goal, subtasks } from '../tasks/subtaskScript.ts';
import { awayScript, budget, decision, relay, stuckScript } from '../tasks/taskQuestions.ts';
import { camera, commentary, login, question, segments, tools, website } from './agentScripts.ts';
import { filesScript, longScript, plainScript, slowScript } from './answerScripts.ts';
import { binary } from './binaryScript.ts';
import { browseScript } from './browseScript.ts';
import { connector } from './connectorScript.ts';
import { failure, folder, newerScript } from './endingScripts.ts';
import { film } from './filmScript.ts';
import { kernel } from './kernelScript.ts';
import { media } from './mediaScript.ts';
import { memory } from './memoryScript.ts';
import { page } from './pageScript.ts';
import { picture } from './pictureScript.ts';
import { servedScript } from './previewService.ts';
import { document, plan, project, search } from './routeScripts.ts';
import { screenshots } from './screenshotScript.ts';
import { opening, reply, type Script, type Words } from './script.ts';
import { soundScript } from './soundScript.ts';
import { surfaceEdit } from './surfaceEditScript.ts';
import { research, task } from './taskScripts.ts';
import { terminal } from './terminalScript.ts';
import { updateScript } from './updateScript.ts';
import { webpage } from './webpageScript.ts';
import { isAskedFor, written } from './writtenScript.ts';

const help: Script = function* (turn) {
  yield* opening(turn);
  const rows = [...Object.entries(SCRIPTS), ...Object.entries(REFUSALS)].map(([name, { zh, about }]) =>
    turn.chinese ? `| \`/${name}\` | ${zh} | ${about.zh} |` : `| \`/${name}\` | ${about.en} |`,
  );
  const head = turn.chinese ? '| 命令 | 或者 | 演示 |\n|---|---|---|' : '| Write | to see |\n|---|---|';
  const inFolder = turn.chinese
    ? '在一个文件夹的对话里，反引号中的命令会在那里运行，例如：运行 `` `ls` ``'
    : 'In the chat of a folder, a command in backticks runs there: list the files with `` `ls` ``';
  yield* reply([head, ...rows, '', inFolder].join('\n'));
};

/** What the local Core plays, by the word that the message begins with. The Chinese word does alone. */
export const SCRIPTS = {
  plain: {
    zh: '回答',
    about: { en: 'an answer with everything that text can show', zh: '一段包含各种格式的回答' },
    script: plainScript,
  },
  files: {
    zh: '文件',
    about: {
      en: 'links that lead to files: a PDF, a spreadsheet, an archive',
      zh: '指向文件的链接：PDF、表格和压缩包',
    },
    script: filesScript,
  },
  help: { zh: '帮助', about: { en: 'this list', zh: '这张表' }, script: help },
  written: {
    zh: '写作',
    about: {
      en: 'what else text can show, also without this word: ask about an equation, a mortgage, a router, coffee, water, docker, breaks, a readme, how Germany was reunited, or for Persian',
      zh: '文字还能展示的内容，不写命令也行：问一个方程，或者 mortgage、router、coffee、docker、readme',
    },
    script: written,
  },
  commentary: { zh: '旁白', about: { en: 'words beside the reply', zh: '回答之外的说明' }, script: commentary },
  segments: {
    zh: '分段',
    about: { en: 'thinking, notes and a reply in segments', zh: '分段的思考、笔记和回答' },
    script: segments,
  },
  tools: { zh: '工具', about: { en: 'files, a command and its output', zh: '文件、命令和它的输出' }, script: tools },
  kernel: {
    zh: '内核',
    about: { en: 'the same by the agent kernel, which keeps its own records', zh: '同样的工作，由内核完成并另行记录' },
    script: kernel,
  },
  serve: {
    zh: '服务',
    about: {
      en: 'in the chat of a folder: a page that needs a program to be looked at',
      zh: '在文件夹的对话里：需要先启动程序才能查看的页面',
    },
    script: servedScript,
  },
  update: {
    zh: '更新',
    about: { en: 'a file that did not get into its project', zh: '没能放进项目文件夹的文件' },
    script: updateScript,
  },
  media: {
    zh: '媒体',
    about: { en: 'pictures and sound that tools make of others', zh: '由工具加工出来的图片和声音' },
    script: media,
  },
  binary: {
    zh: '程序',
    about: { en: 'a program that the assistant looks into', zh: '助手检查一个程序文件' },
    script: binary,
  },
  screenshots: {
    zh: '截图',
    about: { en: 'pictures of pages and desktops, and a text that was copied', zh: '网页和桌面的截图，以及复制的文字' },
    script: screenshots,
  },
  subtasks: {
    zh: '子任务',
    about: { en: 'helpers that work beside the chat, and hear what you add', zh: '在对话旁工作的助手，会听取你的补充' },
    script: subtasks,
  },
  stuck: {
    zh: '卡住',
    about: {
      en: 'a task that fails in the same way again and again, as Tasks tell',
      zh: '反复以同样方式失败的任务，见“任务”',
    },
    script: stuckScript,
  },
  away: {
    zh: '离线',
    about: {
      en: 'a task that waits for a computer which is switched off, as Tasks tell',
      zh: '等待一台关机电脑的任务，见“任务”',
    },
    script: awayScript,
  },
  relay: {
    zh: '转告',
    about: { en: 'a message to another chat, which you may allow for good', zh: '发给另一个对话的消息，可以始终允许' },
    script: relay,
  },
  goal: {
    zh: '目标',
    about: { en: 'a goal that is pursued until it is met, with questions', zh: '一直做到完成的目标，途中会提问' },
    script: goal,
  },
  search: { zh: '搜索', about: { en: 'a web search', zh: '网页搜索' }, script: search },
  memory: {
    zh: '记忆',
    about: { en: 'an answer from memories, and a new one to keep', zh: '依据记忆的回答，以及一条新的记忆' },
    script: memory,
  },
  note: {
    zh: '笔记',
    about: {
      en: 'a note in your folder of notes, such as /note Buy flour',
      zh: '写进你的笔记文件夹，例如 /note 买面粉',
    },
    script: note,
  },
  document: { zh: '文档', about: { en: 'a document that is generated', zh: '生成文档' }, script: document },
  picture: {
    zh: '图片',
    about: { en: 'a picture that is drawn', zh: '画一张图片' },
    script: picture,
  },
  webpage: {
    zh: '网页',
    about: { en: 'a web page that grows beside the chat while it is written', zh: '边写边在旁边显示的网页' },
    script: webpage,
  },
  change: {
    zh: '修改',
    about: {
      en: 'an element of a page, which you point at beside the chat, gets the words that you write',
      zh: '在旁边的网页里框选一处，写下新的文字',
    },
    script: surfaceEdit,
  },
  sound: {
    zh: '声音',
    about: { en: 'a melody to listen to', zh: '一段可以播放的旋律' },
    script: soundScript,
  },
  film: {
    zh: '影片',
    about: { en: 'a short film to look at', zh: '一段可以播放的短片' },
    script: film,
  },
  browse: {
    zh: '浏览',
    about: {
      en: 'pages in the browser beside the chat; those of http://moving.example.com, such as /browse http://moving.example.com/shop, move by themselves',
      zh: '在旁边的浏览器里浏览网页；http://moving.example.com 的网页会自己变化，例如 /browse http://moving.example.com/shop',
    },
    script: browseScript,
  },
  camera: {
    zh: '摄像头',
    about: { en: 'a look through your camera, once you allow it', zh: '经你允许后用摄像头看一看' },
    script: camera,
  },
  website: {
    zh: '网站',
    about: { en: 'a site on which a small model finds the way', zh: '由小模型在网站上找路' },
    script: website,
  },
  terminal: {
    zh: '终端',
    about: {
      en: 'a command in a terminal, such as /terminal `ls`; /terminal together for a minute of them while you type there too',
      zh: '在旁边的终端里运行命令，例如 /terminal `ls`；/终端 一起 则连续运行一分钟，你也可以同时在那里输入',
    },
    script: terminal,
  },
  page: {
    zh: '页面',
    about: {
      en: 'a look at a page of your folder, such as /page index.html',
      zh: '查看文件夹里的一个网页，例如 /page index.html',
    },
    script: page,
  },
  connector: {
    zh: '连接器',
    about: {
      en: 'a tool of a connector that you have allowed, such as /connector echo Hello',
      zh: '使用你已允许的连接器工具，例如 /connector echo 你好',
    },
    script: connector,
  },
  desktop: {
    zh: '桌面',
    about: {
      en: 'a note written on your desktop, such as /desktop `Hello`',
      zh: '在你的桌面上写一则备忘，例如 /desktop `你好`',
    },
    script: desktop,
  },
  computer: {
    zh: '电脑',
    about: {
      en: 'other work on this computer: /computer notify Hello, info, script, windows, wait Ferry, menu File > New, or `ls`',
      zh: '在这台电脑上做别的事：/computer notify 你好、info、script、windows、wait 渡轮、menu File > New 或 `ls`',
    },
    script: computer,
  },
  components: {
    zh: '组件',
    about: {
      en: 'tables, charts, calculators… in the answer; /components chart shows one',
      zh: '回答中的表格、图表、计算器……；/components chart 只显示一种',
    },
    script: componentsWith({ widget }),
  },
  folder: {
    zh: '文件夹',
    about: {
      en: 'a project that gets a folder on this computer; /folder old when that can’t be, /folder mine to choose one',
      zh: '项目在这台电脑上得到一个文件夹；/文件夹 旧 则演示不能创建，/文件夹 我的 则由你选择',
    },
    script: folder,
  },
  plan: {
    zh: '计划',
    about: {
      en: 'in the chat of a project in the cloud: changes to it, which wait for your word',
      zh: '在云端项目的对话里：等你确认的改动',
    },
    script: plan,
  },
  project: {
    zh: '项目',
    about: {
      en: 'an edit of several files; /project half for one that stops halfway',
      zh: '修改多个文件；/项目 一半 则写到一半停下',
    },
    script: project,
  },
  task: {
    zh: '任务',
    about: { en: 'a task that an agent works on in steps', zh: '助手分步完成的任务' },
    script: task,
  },
  budget: {
    zh: '预算',
    about: { en: 'a task that uses up its budget', zh: '预算用完的任务' },
    script: budget,
  },
  decision: {
    zh: '确认',
    about: {
      en: 'a task with a step that needs your leave; /decision connector for one that uses a connector',
      zh: '有一步需要你同意的任务；/确认 连接器 则是使用连接器的一步',
    },
    script: decision,
  },
  phone: {
    zh: '手机',
    about: { en: 'a message from your phone, such as /phone Hello', zh: '来自手机的消息，例如 /phone 你好' },
    script: phone,
  },
  research: {
    zh: '调研',
    about: { en: 'a research that reads and cites several pages', zh: '阅读多个网页并引用来源' },
    script: research,
  },
  question: {
    zh: '提问',
    about: { en: 'a question: your next message answers it', zh: '反问一句，你的下一条消息就是回答' },
    script: question,
  },
  parse: {
    zh: '解析',
    about: { en: 'a document that you attach, which may be read in the cloud', zh: '询问能否在云端读取附上的文档' },
    script: cloudParseScript,
  },
  login: { zh: '登录', about: { en: 'a page that asks for a login', zh: '需要登录的网页' }, script: login },
  failure: { zh: '失败', about: { en: 'a run that fails on the way', zh: '中途失败' }, script: failure },
  newer: {
    zh: '新版',
    about: { en: 'what a newer Core would send', zh: '更新的 Core 会发送的内容' },
    script: newerScript,
  },
  long: { zh: '长文', about: { en: 'an answer of 100,000 characters', zh: '十万字符的回答' }, script: longScript },
  slow: { zh: '慢速', about: { en: 'a model that takes a minute', zh: '需要一分钟的模型' }, script: slowScript },
} satisfies Record<string, { zh: string; about: Words; script: Script }>;
export type ScriptName = keyof typeof SCRIPTS;

/** Messages that Core refuses before there is a run. */
const REFUSALS = {
  quota: {
    zh: '额度',
    about: { en: 'a refusal: nothing is left of this week', zh: '拒绝：本周额度已用完' },
    code: 'credit_week_exhausted',
    message: 'The credits of this week are used up.',
    facts: { exhausted: 'week', requiredTier: null },
  },
  upgrade: {
    zh: '升级',
    about: { en: 'a refusal: the plan has no video models', zh: '拒绝：套餐不含视频模型' },
    code: 'plan_tier_required',
    message: 'Your plan does not include video models.',
    facts: { exhausted: null, requiredTier: 'video' },
  },
} as const;

/** The row whose word the message begins with, or whose Chinese word it is. */
function wordOf<Name extends string>(rows: Record<Name, { zh: string }>, text: string): Name | null {
  const [, word = text.trim().toLowerCase()] = /^\/([\p{L}\p{N}]+)/u.exec(text.toLowerCase()) ?? [];
  const names = Object.keys(rows) as Name[];
  return names.find(name => name === word || rows[name].zh === word) ?? null;
}

export const chooseScript = (text: string): ScriptName =>
  wordOf(SCRIPTS, text) ?? (isAskedFor(text) ? 'written' : 'plain');

export function refusalOf(text: string, { planId, packCredits }: Account, now: number): Reply | null {
  const name = wordOf(REFUSALS, text);
  if (!name) return null;
  const { code, message, facts } = REFUSALS[name];
  const [windowResetAt, weekResetAt] = [iso(now + 2 * 3_600_000), iso(now + 3 * 86_400_000)];
  const quota = { planId, windowResetAt, weekResetAt, overageAllowed: false, packBalance: packCredits, ...facts };
  return new Reply(402, { ok: false, code, message, quota });
}
