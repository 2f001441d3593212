/**
 * A run of the agent kernel, with `auto` in the automatic mode, with `lacks` on a device that lacks much, with `pages` one
 * that only the person can help on, and with `opens` one that doesn't always learn how far it got. No event tells of its
 * tool calls: they stand in the records of the run.
 */
import {
  ASSISTANT_RUN_WEB_CRAWL_CHOICES,
  ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND,
} from '../../../core-contracts/run-step-facts/networkSession.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { commandOutput } from './agentScripts.ts';
import { KERNEL, lead, opening, reply, type Script, type Steps, type Turn, type Words } from './script.ts';

interface Call {
  title: Words;
  arguments: JsonRecord;
  meanwhile?: (toolCallId: string) => Steps;
  result: JsonRecord;
}

export function* call(turn: Turn, toolName: string, of: Call): Steps {
  const toolCallId = turn.id('agent_tool_call', toolName);
  const row = { toolCallId, toolName, arguments: of.arguments, displayTitle: of.title, site: 'core' };
  yield { kernel: 'toolCalls', row };
  if (of.meanwhile) yield* of.meanwhile(toolCallId);
  yield { kernel: 'toolCalls', row: { ...row, resultOutcome: 'ok', ...of.result } };
}

/** It keeps a list, and finds out what the device has not. */
function* lacking(turn: Turn): Steps {
  const item = (text: string, status: string) => ({ text, status });
  const list = (...items: JsonRecord[]): Call => ({
    title: { en: 'Keep the list', zh: '更新清单' },
    arguments: { items },
    result: {},
  });
  const [connect, convert] = turn.chinese ? ['连接服务器', '转换影片'] : ['Connect to the server', 'Convert the film'];
  yield* call(turn, 'todo.write', list(item(connect, 'in_progress'), item(convert, 'pending')));
  const session = { v: 1, tool: 'ssh.connect', state: 'connected', host: 'files.example.com', port: 22, user: 'lena' };
  yield* call(turn, 'ssh.connect', {
    title: { en: connect, zh: connect },
    arguments: {},
    result: { ssh: { ...session, reasonCode: null, message: null } },
  });
  const remoteControlOffer = {
    where: 'desktop_thread_switch',
    nodeId: turn.id('device_node', 'other'),
    deviceName: 'Studio',
  };
  const missing = [{ name: 'ffmpeg', installHint: 'brew install ffmpeg' }];
  yield* call(turn, 'media.convert', {
    title: { en: convert, zh: convert },
    arguments: {},
    result: { resultOutcome: 'tool_error', dependency: { v: 1, tool: 'media.convert', missing }, remoteControlOffer },
  });
  yield {
    kernel: 'toolCalls',
    row: { ...lastList(turn), arguments: { items: [item(connect, 'completed'), item(convert, 'blocked')] } },
  };
  yield* reply(
    turn.chinese
      ? '服务器已连接，但这台电脑没有 ffmpeg。'
      : 'The server is connected, but this computer has no ffmpeg.',
  );
}
const lastList = (turn: Turn) => ({ toolCallId: turn.id('agent_tool_call', 'todo.write') });

/** A crawl ends at pages that let only the person in. */
function* stoppedAtPages(turn: Turn): Steps {
  const url = 'https://example.com/members';
  const page = { url, class: 'sign_in_wall', httpStatus: 401, suggestedAction: 'user_takeover' };
  const webCrawl = {
    state: 'needs_user_takeover',
    crawlId: null,
    attachmentId: null,
    startUrl: 'https://example.com/',
    pages: { total: 3, fetched: 2, blocked: 1, failed: 0 },
    blocked: [page],
    choices: ASSISTANT_RUN_WEB_CRAWL_CHOICES,
  };
  const detail = { kind: ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND, webCrawl };
  yield { kernel: 'pause', row: { reason: 'user_input', detail } };
  yield* reply(
    turn.chinese
      ? '我读了两个网页，还有一个需要你先登录。'
      : 'I read two pages. The third one wants you to sign in first.',
  );
}

/** What it opens it only passes on, and hears how far that got. */
function* passingOn(turn: Turn): Steps {
  const url = 'https://example.com/timetable';
  const page = { kind: 'browser', plane: 'desktop_in_app', url };
  const results: [tool: string, title: Words, result: JsonRecord][] = [
    [
      'browser.navigate',
      { en: 'Open the timetable', zh: '打开时刻表' },
      { actionResult: { intent: 'open', state: 'rendered', actualTarget: page, executionSite: 'desktop' } },
    ],
    [
      'desktop.open_app',
      { en: 'Open the map', zh: '打开地图' },
      { actionResult: { intent: 'open', state: 'dispatched', executionSite: 'desktop' } },
    ],
    ['desktop.open_file', { en: 'Open the tickets', zh: '打开车票' }, { resultState: 'failed' }],
  ];
  for (const [tool, title, result] of results) yield* call(turn, tool, { title, arguments: {}, result });
  yield* reply(
    turn.chinese
      ? '时刻表已打开。地图是否打开还不确定，车票没能打开。'
      : 'The timetable is open. I can’t tell whether the map is, and the tickets did not open.',
  );
}

const VARIANTS: Readonly<Record<string, (turn: Turn) => Steps>> = {
  lacks: lacking,
  pages: stoppedAtPages,
  opens: passingOn,
};

export const kernel: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const path = 'src/sum.ts';
  yield* opening(turn, KERNEL);
  const [variant] = /\b(?:lacks|pages|opens)\b/.exec(turn.text) ?? [];
  if (variant) return yield* VARIANTS[variant]!(turn);
  yield* lead(turn, say('I read the function and run its tests.', '我先读一下这个函数，再运行测试。'), 2);
  yield* call(turn, 'project.read_file', {
    title: { en: 'Read src/sum.ts', zh: '读取 src/sum.ts' },
    arguments: { path },
    result: { resultSummary: { en: '14 lines', zh: '14 行' }, sideEffectClass: 'read' },
  });
  yield* call(turn, 'project.run_command', {
    title: { en: 'Run the tests', zh: '运行测试' },
    arguments: { command: 'npm test' },
    meanwhile: commandOutput,
    result: { resultSummary: { en: '1 of 2 tests failed', zh: '2 个测试中有 1 个失败' } },
  });
  yield {
    kernel: 'reminders',
    row: { kind: 'reminder_text', templateKey: 'kernel.reminder.budget', values: { percent: 80 } },
  };
  yield* lead(turn, say('An empty list has no first number. I give it one.', '空列表没有第一个数字，我给它补上。'), 2);
  yield* call(turn, 'project.write_file', {
    title: { en: 'Change src/sum.ts', zh: '修改 src/sum.ts' },
    arguments: { path },
    result: {
      resultSummary: { en: '1 line changed', zh: '改了 1 行' },
      sideEffectClass: 'write',
      sideEffectOutcome: 'succeeded',
    },
  });
  const isAuto = /\bauto\b/.test(turn.text);
  const refused = (toolName: string, templateKey: string) => ({
    resultOutcome: 'refused',
    refusal: { outcome: 'refused', code: 'permission_denied', toolName, ...(isAuto && { templateKey }) },
  });
  yield* call(turn, 'project.delete_file', {
    title: { en: 'Delete src/old.ts', zh: '删除 src/old.ts' },
    arguments: { path: 'src/old.ts' },
    result: {
      ...refused('project.delete_file', 'permission.auto.denied'),
      ...(isAuto && { resultSummary: { en: 'Nobody asked for it', zh: '没有人要求这样做' } }),
    },
  });
  if (isAuto) {
    yield* call(turn, 'mcp.call', {
      title: { en: 'Note it in the calendar', zh: '记到日历里' },
      arguments: {},
      result: refused('mcp.call', 'kernel.mcp.permission_auto_untrusted'),
    });
    const userMessage = say('You have switched off web pages for the assistant.', '你已关闭助手访问网页的权限。');
    yield* call(turn, 'browser.navigate', {
      title: { en: 'Look the function up', zh: '查找这个函数' },
      arguments: {},
      result: {
        resultOutcome: 'refused',
        refusal: {
          outcome: 'refused',
          code: 'disabled_by_policy',
          toolName: 'browser.navigate',
          userMessage,
          policy: 'user',
          settingsTarget: 'browser.assistant',
          templateKey: 'kernel.dispatch.disabled_by_policy',
        },
      },
    });
  }
  yield* reply(
    say(
      'The sum of an empty list is now `0`. I left `src/old.ts` where it is: your rules do not allow me to delete it.',
      '空列表的和现在是 `0`。`src/old.ts` 还在原处：你的规则不允许我删除它。',
    ),
  );
};
