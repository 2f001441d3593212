/** A run of the agent kernel, with `auto` in the automatic mode. No event tells of its tool calls: they stand in the records of the run. */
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

export const kernel: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const path = 'src/sum.ts';
  yield* opening(turn, KERNEL);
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
      ...{ sideEffectClass: 'write', sideEffectOutcome: 'succeeded' },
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
  }
  yield* reply(
    say(
      'The sum of an empty list is now `0`. I left `src/old.ts` where it is: your rules do not allow me to delete it.',
      '空列表的和现在是 `0`。`src/old.ts` 还在原处：你的规则不允许我删除它。',
    ),
  );
};
