/** A run of steps on the person's computer that say what came of them: commands, scripts, facts, windows, waits. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { DESKTOP, opening, reply, type Script, step, type Turn } from '../runs/script.ts';
import { computerSteps } from './computerSteps.ts';
import type { DesktopReceipt } from './controlSteps.ts';
import { act, type Planned, refusalReason } from './desktopScript.ts';

const block = (text: unknown) => (text ? `\n\`\`\`\n${String(text).trimEnd()}\n\`\`\`` : '');

/** What came of a step, for the reply. */
function told({ command, systemInfo, windows, wait, appScript }: JsonRecord, { chinese }: Turn): string {
  const done = chinese ? '已完成' : 'done';
  if (isRecord(command)) {
    const { exitCode, signal, timedOut, stdoutTail, stderrTail } = command;
    const how = timedOut ? (chinese ? '超时' : 'it took too long') : (exitCode ?? signal);
    const ended = exitCode === 0 ? done : chinese ? `没有成功（${how}）` : `it did not work (${how})`;
    return `${ended}${block(stdoutTail || stderrTail)}`;
  }
  if (isRecord(appScript)) return `${done}${block(appScript['stdoutTail'])}`;
  if (isRecord(systemInfo)) return `${systemInfo['os']} ${systemInfo['osVersion']}, ${systemInfo['cpuCores']} CPU`;
  const listed = isRecord(windows) ? windows['windows'] : null;
  if (Array.isArray(listed)) return listed.map(window => String(window.title)).join(', ');
  if (isRecord(wait) && wait['met'] !== true) return chinese ? '没有出现' : 'it never came';
  return done;
}

export const computer: Script = function* (turn) {
  const wishes = computerSteps(turn.text);
  const steps = wishes.map(
    ({ params, label }, at): Planned => ({
      ordinal: at + 1,
      stage: 1,
      capability: params.action,
      risk: 'low',
      riskReasons: [],
      label: turn.chinese ? label.zh : label.en,
    }),
  );
  const browser = { preference: 'auto', plane: 'system', inAppUnavailableReason: 'switched_off' };
  const withBrowser = steps.some(one => one.capability === 'desktop.open_url') && { browser };
  const plan = (status: string, more: JsonRecord = {}) =>
    step('desktop.plan', 'desktop', status, { mode: 'auto', stage: 1, steps, ...withBrowser, ...more });
  yield* opening(turn, DESKTOP);
  yield plan('confirmed');
  const lines: string[] = [];
  let last: DesktopReceipt = { failureCode: null, evidence: {}, elements: [] };
  for (const [at, planned] of steps.entries()) {
    last = yield* act(turn, planned, wishes[at]!.params);
    if (last.failureCode !== null) break;
    lines.push(`- ${planned.label}: ${told(last.evidence, turn)}`);
  }
  const failed = last.failureCode === null ? 0 : 1;
  const outcome = { succeeded: lines.length, failed, notRun: steps.length - lines.length - failed, attachments: [] };
  yield plan(failed ? 'failed' : 'completed', { outcome, ...(failed && { failureCode: last.failureCode }) });
  if (last.failureCode !== null) lines.push(refusalReason(last.failureCode, turn));
  yield* reply(lines.join('\n'));
};
