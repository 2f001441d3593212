/** A run that uses the person's desktop for real: it opens an app, writes, saves, and looks whether that has worked. */
import { parsedJson } from '../../../shared/json.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import {
  DESKTOP,
  desktopPictureStep,
  opening,
  reply,
  type Script,
  type Steps,
  step,
  type Turn,
  wishOf,
} from '../runs/script.ts';
import type { DesktopReceipt } from './controlSteps.ts';

export interface Planned {
  ordinal: number;
  stage: 1;
  capability: string;
  risk: 'low';
  riskReasons: string[];
  label: string;
}

const TARGET = 'TextEdit';
const LOOK = { grid: false, elements: true, settleMaxMs: 1000 };
/** The person clicked into another app, such as the chat: the step is planned again. */
const AWAY = 'desktop_target_app_not_frontmost';
const MOST_TRIES = 3;
const TAKEN_OVER = ['interrupted_by_user', 'desktop_user_takeover'];

const receiptOf = (words: string | undefined): DesktopReceipt => {
  const told = parsedJson(words ?? '');
  const missing = { failureCode: 'desktop_control_node_unavailable', evidence: {}, elements: [] };
  return isRecord(told) ? (told as unknown as DesktopReceipt) : missing;
};

/** The elements in front, from the last step or, where that has not seen them, by another look. */
function* elementsAfter({ elements }: DesktopReceipt): Steps<DesktopReceipt['elements']> {
  if (elements.length > 0) return elements;
  const look = { action: 'desktop.observe_screen', targetApp: TARGET, elements: true };
  return receiptOf((yield { onDevice: true, desktopStep: look })?.with).elements;
}

/** One step on the desktop, as Core reports it, with the picture of what came of it. */
export function* act(turn: Turn, planned: Planned, params: JsonRecord): Steps<DesktopReceipt> {
  yield step('desktop.step', 'desktop', 'started', { step: planned });
  for (let tries = 1; ; tries++) {
    const wish = { action: planned.capability, ...params };
    const receipt = receiptOf((yield { onDevice: true, desktopStep: wish })?.with);
    const { failureCode, evidence } = receipt;
    if (failureCode !== null && TAKEN_OVER.includes(failureCode)) {
      const userTakeover = { mode: 'auto', since: turn.now() };
      yield step('desktop.step', 'desktop', 'waiting', { step: planned, userTakeover });
      // Taken once the person has handed back.
      const back = receiptOf((yield { onDevice: true, desktopStep: { action: 'desktop.observe_screen' } })?.with);
      if (back.failureCode !== null) return back;
      continue;
    }
    if (failureCode === AWAY && tries < MOST_TRIES) continue;
    const status = failureCode === null ? 'completed' : 'failed';
    const { observation, beforeScreenshotAttachmentId, afterScreenshotAttachmentId } = evidence;
    const screenshot = isRecord(observation) ? observation['screenshotAttachmentId'] : undefined;
    const attachments = {
      beforeScreenshotAttachmentId,
      afterScreenshotAttachmentId,
      observationScreenshotAttachmentId: screenshot,
    };
    const failure = failureCode === null ? {} : { failureCode };
    yield step('desktop.step', 'desktop', status, { step: planned, evidence: attachments, ...failure });
    const shown = screenshot ?? afterScreenshotAttachmentId;
    if (typeof shown === 'string') yield desktopPictureStep(turn, shown, evidence);
    return receipt;
  }
}

const REASONS: Record<string, [en: string, zh: string]> = {
  desktop_control_node_unavailable: [
    'None of your computers could do it. The application must be open, on a Mac.',
    '没有可以操作的电脑。请在 Mac 上打开应用。',
  ],
  desktop_control_not_granted: [
    'I may not use this computer. Allow it in the settings, and ask me again.',
    '我还没有权限使用这台电脑。请在设置里允许后再试。',
  ],
  desktop_permission_accessibility_required: [
    'macOS does not let VeskBrell control this computer: the Accessibility permission is missing.',
    'macOS 还不允许 VeskBrell 控制这台电脑：缺少“辅助功能”权限。',
  ],
  desktop_permission_screen_recording_required: [
    'macOS does not let VeskBrell see the screen: the Screen Recording permission is missing.',
    'macOS 还不允许 VeskBrell 查看屏幕：缺少“屏幕录制”权限。',
  ],
};

export function refusalReason(code: string, { chinese }: Turn): string {
  const [en, zh] = REASONS[code] ?? [
    `The step did not work on your desktop (${code}).`,
    `桌面上的这一步没有成功（${code}）。`,
  ];
  return chinese ? zh : en;
}

export const desktop: Script = function* (turn) {
  const { chinese } = turn;
  const text = wishOf(turn.text) || (chinese ? '牛奶，面包，鸡蛋' : 'Milk, bread, eggs');
  const steps = (
    [
      ['desktop.open_app', 'opens_app', 'Open TextEdit', '打开文本编辑'],
      ['desktop.type', 'types_text', 'Write the note', '写下备忘'],
      ['desktop.click', 'changes_files', 'Save it', '保存'],
    ] as const
  ).map(([capability, reason, en, zh], at): Planned => {
    const label = chinese ? zh : en;
    return { ordinal: at + 1, stage: 1, capability, risk: 'low', riskReasons: [reason], label };
  });
  const [open, write, save] = steps as [Planned, Planned, Planned];
  yield* opening(turn, DESKTOP);
  yield step('desktop.plan', 'desktop', 'confirmed', { mode: 'auto', stage: 1, steps });

  const targetApp = TARGET;
  let done = 0;
  let last = yield* act(turn, open, { appName: targetApp, observeAfter: LOOK });
  if (last.failureCode === null) {
    done++;
    const area = (yield* elementsAfter(last)).find(({ role }) => role === 'AXTextArea');
    const target = area && { target: { kind: 'element', elementRef: area.ref } };
    last = yield* act(turn, write, { text, targetApp, ...target, observeAfter: LOOK });
  }
  if (last.failureCode === null) {
    done++;
    const button = (yield* elementsAfter(last)).find(({ title }) => title === 'Save');
    const { x = 0, y = 0, width = 0, height = 0 } = button?.frame ?? {};
    const middle = { x: x + Math.floor(width / 2), y: y + Math.floor(height / 2) };
    const target = { kind: 'point', ...middle, label: 'Save' };
    last = yield* act(turn, save, { target, targetApp, hitCheck: 'report', observeAfter: LOOK });
  }
  if (last.failureCode === null) done++;

  const seen = last.failureCode === null ? yield* elementsAfter(last) : [];
  const saved = seen.find(({ value }) => value?.startsWith('Saved'));
  const verification = {
    achieved: saved !== undefined,
    confidence: 0.9,
    observed: saved?.value ?? '',
    basis: 'accessibility_tree',
  };
  const failed = done < steps.length ? 1 : 0;
  const outcome = { succeeded: done, failed, notRun: steps.length - done - failed, attachments: [], verification };
  const failure = last.failureCode === null ? {} : { failureCode: last.failureCode };
  yield step('desktop.plan', 'desktop', failed ? 'failed' : 'completed', {
    mode: 'auto',
    stage: 1,
    steps,
    outcome,
    ...failure,
  });
  if (failed === 0) {
    yield* reply(chinese ? '备忘已经写好并保存。' : 'The note stands in TextEdit, and is saved.');
    return;
  }
  yield* reply(refusalReason(last.failureCode ?? '', turn));
};
