/** What `/computer` asks of the user's computer, by the words that follow. */
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { restOf, type Words } from '../runs/script.ts';

export interface ComputerStep {
  /** With its `action`. */
  params: JsonRecord & { action: string };
  label: Words;
}

const NOTE = { en: 'The ferry leaves at nine.', zh: '渡轮九点出发。' };

const command = (line: string): ComputerStep => ({
  params: { action: 'desktop.run_command', command: line, timeoutMs: 60_000, cwd: { base: 'home', path: '' } },
  label: { en: `Run ${line}`, zh: `运行 ${line}` },
});
const notify = (words: string): ComputerStep => ({
  params: { action: 'desktop.notify', title: 'VeskBrell', body: words },
  label: { en: 'Show a notification', zh: '显示通知' },
});
const INFO: ComputerStep = {
  params: { action: 'desktop.system_info' },
  label: { en: 'Look what computer this is', zh: '查看电脑信息' },
};
const SCRIPT: ComputerStep = {
  params: {
    action: 'desktop.app_script',
    app: 'notes',
    language: 'applescript',
    timeoutMs: 30_000,
    script: 'tell application "Notes" to make new note',
  },
  label: { en: 'Write a note', zh: '写一条备忘录' },
};
const look = (more: JsonRecord, label: Words): ComputerStep => ({
  params: { action: 'desktop.observe_screen', ...more },
  label,
});

/** The first word decides, and gets the rest. */
const PLAYS: Readonly<Record<string, (rest: string) => ComputerStep[]>> = {
  notify: rest => [notify(rest || NOTE.en)],
  info: () => [INFO],
  script: () => [SCRIPT],
  windows: () => [look({ include: ['windows'] }, { en: 'Look which windows are open', zh: '查看打开的窗口' })],
  wait: rest => [
    look(
      { wait: { for: 'text', text: rest || 'ferry', timeoutMs: 20_000 } },
      { en: `Wait for “${rest || 'ferry'}”`, zh: `等待“${rest || 'ferry'}”出现` },
    ),
  ],
  menu: rest => {
    const path = (rest || 'File > New').split('>').map(item => item.trim());
    return [
      {
        params: { action: 'desktop.click', target: { kind: 'menu', path }, targetApp: 'TextEdit' },
        label: { en: `Choose ${path.join(' › ')}`, zh: `选择 ${path.join(' › ')}` },
      },
    ];
  },
  open: rest => [
    {
      params: { action: 'desktop.open_url', url: rest || 'https://example.com/' },
      label: { en: 'Open the page', zh: '打开网页' },
    },
  ],
  folder: rest => [
    {
      params: { action: 'desktop.type', text: rest || '~/Documents', fileDialog: true, targetApp: 'TextEdit' },
      label: { en: 'Go to a folder in the dialog', zh: '在对话框中打开文件夹' },
    },
  ],
};

/** A list of steps in JSON is taken as it stands. */
const asWritten = (text: string): ComputerStep[] | null => {
  const written = parsedJson(text);
  if (!Array.isArray(written)) return null;
  return written.filter(isRecord).map(params => {
    const action = String(params['action']);
    return { params: { ...params, action }, label: { en: action, zh: action } };
  });
};

export function computerSteps(text: string): ComputerStep[] {
  const rest = restOf(text);
  const written = asWritten(rest);
  if (written) return written;
  const commands = [...text.matchAll(/`([^`]+)`/g)].map(([, line]) => command(line!));
  if (commands.length > 0) return commands;
  const [word = '', ...more] = rest.split(/\s+/);
  if (Object.hasOwn(PLAYS, word)) return PLAYS[word]!(more.join(' '));
  if (rest !== '') return [command(rest)];
  return [INFO, command('uname -s'), notify(/\p{Script=Han}/u.test(text) ? NOTE.zh : NOTE.en)];
}
