import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { DESKTOP, opening, reply, type Script, screenshotStep, step, type Turn } from '../runs/script.ts';
import { computerSteps } from './computerSteps.ts';

/** What the computer's work told of a step. */
export interface StepReport {
  failureCode: string | null;
  evidence: JsonRecord;
}

const codeBlock = (text: unknown) => (text ? `\n\`\`\`\n${String(text).trimEnd()}\n\`\`\`` : '');

/** What came of a step, for the reply. */
function told({ failureCode, evidence }: StepReport, { chinese }: Turn): string {
  if (failureCode) return chinese ? `没有完成（${failureCode}）` : `not done (${failureCode})`;
  const { command, systemInfo, windows, wait } = evidence;
  if (isRecord(command)) return `${chinese ? '已完成' : 'done'}${codeBlock(command['stdoutTail'])}`;
  if (isRecord(systemInfo)) return `${systemInfo['os']} ${systemInfo['osVersion']}, ${systemInfo['cpuModel']}`;
  const listed = isRecord(windows) ? own(windows, 'windows') : null;
  if (Array.isArray(listed)) return listed.map(window => own(window, 'title')).join(', ');
  if (isRecord(wait))
    return wait['met'] === true ? (chinese ? '出现了' : 'it came') : chinese ? '没有出现' : 'it never came';
  return chinese ? '已完成' : 'done';
}

/** Steps that the user's computer really takes, once they let VeskBrell use it. */
export const computer: Script = function* (turn) {
  const steps = computerSteps(turn.text).map(({ params, label }, at) => ({
    ...{ ordinal: at + 1, stage: 1, capability: params.action, risk: 'low', riskReasons: [] },
    label: turn.chinese ? label.zh : label.en,
  }));
  const plan = (status: string, more: JsonRecord = {}) =>
    step('desktop.plan', 'desktop', status, { mode: 'auto', stage: 1, steps, ...more });
  yield* opening(turn, DESKTOP);
  yield plan('planned');
  const answer = (yield { onDevice: true })?.with;
  if (answer !== 'granted') {
    yield plan('rejected', { failureCode: 'desktop_control_plan_rejected' });
    const [declined, nobody] = turn.chinese
      ? ['好的，我不使用这台电脑。', '没有可以使用的电脑在线。']
      : ['All right, I leave your computer alone.', 'No computer of yours is there to be used.'];
    return yield* reply(answer === 'declined' ? declined : nobody);
  }
  yield plan('confirmed');
  const lines: string[] = [];
  let failed = 0;
  for (const one of steps) {
    yield step('desktop.step', 'desktop', 'started', { step: one });
    const report = parsedJson((yield { onDevice: true })?.with ?? '') as StepReport | undefined;
    const { failureCode, evidence } = report ?? { failureCode: 'desktop_control_step_expired', evidence: {} };
    yield step('desktop.step', 'desktop', failureCode ? 'failed' : 'completed', { step: one, failureCode });
    for (const key of ['beforeScreenshotAttachmentId', 'afterScreenshotAttachmentId']) {
      const attachmentId = evidence[key];
      if (typeof attachmentId === 'string') yield screenshotStep(turn, one.label, 'after_action', attachmentId);
    }
    const observation = own(evidence, 'observation');
    const seen = isRecord(observation) ? observation['screenshotAttachmentId'] : null;
    if (typeof seen === 'string') yield screenshotStep(turn, one.label, 'observation', seen);
    lines.push(`- ${one.label}: ${told({ failureCode, evidence }, turn)}`);
    if (failureCode) {
      failed = 1;
      break;
    }
  }
  const succeeded = lines.length - failed;
  const outcome = { succeeded, failed, notRun: steps.length - lines.length, attachments: [], verification: null };
  yield plan(failed ? 'failed' : 'completed', { outcome });
  yield* reply(lines.join('\n'));
};
