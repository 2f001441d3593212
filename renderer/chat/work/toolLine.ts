import {
  appControlErrorText,
  appPreviewFailureText,
  appPreviewProbeText,
  assistantRunAppToolTitle,
} from '../../../core-adapter/run-step-facts/appToolTexts.ts';
import { assistantRunBrowserActionOutcomeText } from '../../../core-adapter/run-step-facts/browser/browserTexts.ts';
import {
  type AssistantRunToolActivity,
  assistantRunCommandOutcome,
} from '../../../core-adapter/run-step-facts/toolActivity.ts';
import { assistantRunToolDataPolicyText } from '../../../core-adapter/run-step-facts/toolDataPolicy.ts';
import { coreQuote, coreTitle } from '../../page/saidByCore.ts';
import { labelled, listed } from '../../words/joined.ts';
import {
  type ChatWords,
  type Line,
  type LineDetail,
  type Speech,
  type StepPart,
  siteOf,
  TOOL_TITLES,
  textDetail,
} from '../state/lines.ts';
import { browserAct } from './browserActs.ts';

/** What the call was about, in a few words. Where it was in the browser is told once, until it goes on to another page. */
function aboutOf(
  { target, command, web, browserAction, publicDetail }: AssistantRunToolActivity,
  lastPage: string | null,
): string | undefined {
  const page = web?.page?.title ?? (web && siteOf(web.url));
  const address = browserAction?.url && browserAction.url !== lastPage ? siteOf(browserAction.url) : undefined;
  const label = target && (target.kind === 'url' ? siteOf(target.label) : target.label);
  return command?.command ?? page ?? label ?? address ?? (publicDetail?.split('\n', 1)[0] || undefined);
}

function commandDetails(tool: AssistantRunToolActivity, t: ChatWords): LineDetail[] {
  const { command } = tool;
  if (!command) return [];
  const { stdoutTail, stderrTail } = command;
  const output = [stdoutTail, stderrTail].map(text => text.trimEnd()).filter(text => text !== '');
  const outcome = assistantRunCommandOutcome(tool);
  const code = outcome?.exitCode ?? command.exitCode;
  const end =
    outcome?.code === 'command_spawn_failed'
      ? t.notStarted
      : outcome?.code === 'command_timeout' || command.timedOut
        ? t.timedOutCommand
        : outcome?.signal
          ? t.signal(outcome.signal)
          : code
            ? t.exitCode(code)
            : null;
  return [
    { type: 'code', text: [command.command && `$ ${command.command}`, ...output].filter(Boolean).join('\n') },
    ...textDetail(end),
  ];
}

function webDetails({ web }: AssistantRunToolActivity, t: ChatWords): LineDetail[] {
  if (!web) return [];
  const { url, httpStatus, page } = web;
  const failed = httpStatus !== null && httpStatus >= 400 ? t.httpStatus(httpStatus) : null;
  return [{ type: 'link', href: page?.finalUrl ?? url, text: page?.title ?? url }, ...textDetail(failed)];
}

/** How the page or the desktop looked. */
function pictureDetails({ web, device }: AssistantRunToolActivity): LineDetail[] {
  const { browserTaskId: taskId, screenshotAttachmentId: ofPage } = web ?? {};
  const ofDesktop = [device?.beforeScreenshotAttachmentId, device?.afterScreenshotAttachmentId];
  return [
    ...(taskId && ofPage ? [{ type: 'picture' as const, attachmentId: ofPage, taskId }] : []),
    ...ofDesktop.flatMap(attachmentId => (attachmentId ? [{ type: 'picture' as const, attachmentId }] : [])),
  ];
}

/** What Core says of how it went, where that is more than that it worked. */
function outcomeDetails(tool: AssistantRunToolActivity, { t, language }: Speech, isAsked: boolean): LineDetail[] {
  const { browserAction, dataPolicy = null, previewProbe, reasonCode, resultCode, approval, status } = tool;
  const { screenshot } = tool;
  const texts = [
    assistantRunToolDataPolicyText(dataPolicy),
    previewProbe && appPreviewProbeText(previewProbe),
    appPreviewFailureText(reasonCode),
    screenshot?.reason === reasonCode ? null : appPreviewFailureText(screenshot?.reason),
    status === 'failed' ? appControlErrorText(resultCode) : null,
  ].flatMap(words => textDetail(words?.[language]));
  const confirm = isAsked && approval ? t.confirmOn(approval.deviceName) : null;
  const known =
    texts.length > 0 || tool.command || tool.publicDetail || (browserAction && browserAction.outcome !== 'done');
  const allowed = tool.device?.autoApproved ? t.allowedItself : null;
  return [
    ...texts,
    ...textDetail(confirm),
    ...textDetail(allowed),
    ...textDetail(status === 'failed' && !known ? resultCode : null),
  ];
}

/** What the device found in the files that it has just written. */
function feedbackDetails({ feedback }: AssistantRunToolActivity, { t, language }: Speech): LineDetail[] {
  if (!feedback?.available) return [];
  const faulty = feedback.files.filter(({ errors, warnings }) => errors + warnings > 0);
  if (faulty.length === 0) return feedback.checks.syntax === 'passed' ? textDetail(t.noFaults) : [];
  return faulty.flatMap(({ label, errors, warnings, firstError }) => {
    const found = listed(
      [...(errors > 0 ? [t.errors(errors)] : []), ...(warnings > 0 ? [t.warnings(warnings)] : [])],
      language,
    );
    const place = firstError ? ` (${t.atLine(firstError.line)})` : '';
    return textDetail(label ? labelled(label, found + place, language) : found + place);
  });
}

/** By what it is told together with its neighbours. */
function partOf(tool: AssistantRunToolActivity): StepPart | undefined {
  const { stepId, kind, browserAction, target, command, web } = tool;
  const act = browserAct(stepId);
  if (act) {
    const where = hostOf(browserAction?.url ?? web?.url);
    return { kind: 'browser', where, isLook: act.isLook === true, isConfirmed: browserAction?.confirmed === true };
  }
  const name = target?.label.split(/[\\/]/).findLast(Boolean);
  switch (kind) {
    case 'command':
      return { kind, where: command?.command ?? undefined };
    case 'web':
      return { kind, where: hostOf(web?.url) };
    case 'file':
    case 'desktop':
      return { kind, where: name };
    default:
      return undefined;
  }
}
const hostOf = (url: string | null | undefined) => (url ? siteOf(url).split('/', 1)[0] : undefined);

export interface ToolLinePlace {
  /** Where the browser was before. */
  lastPage: string | null;
  /** Nobody waits for an answer of the person any more. */
  isOver: boolean;
}

export function toolLine(tool: AssistantRunToolActivity, speech: Speech, { lastPage, isOver }: ToolLinePlace): Line {
  const { t, language } = speech;
  const { publicTitle, publicDetail, kind, stepId, file, target, readEvidence } = tool;
  const known = coreTitle(publicTitle, language) ?? assistantRunAppToolTitle(stepId)?.[language];
  const act = browserAct(stepId);
  const title = known ?? act?.words[language] ?? t[TOOL_TITLES[kind]];
  const quote = known === undefined ? coreQuote(publicTitle, language) : undefined;
  const told = aboutOf(tool, lastPage);
  const site = hostOf(tool.browserAction?.url);
  const words = quote ?? title;
  const isNamed = told && (words.includes(told) || (site && told.startsWith(site) && words.includes(site)));
  const subject = isNamed ? undefined : told;
  const errors = tool.feedback?.files.reduce((sum, file) => sum + file.errors, 0) ?? 0;
  const isAsked = tool.status === 'awaiting_confirmation' && !isOver;
  const action = tool.browserAction?.outcome === 'confirmation_required' && !isAsked ? null : tool.browserAction;
  const outcome = assistantRunBrowserActionOutcomeText(action ?? null)?.[language];
  const pageStatus = tool.browserAction?.page?.httpStatus ?? 0;
  const about = [subject, outcome, pageStatus >= 400 && t.httpStatus(pageStatus), errors > 0 && t.errors(errors)];
  const path = target && target.kind !== 'url' ? target.label : publicDetail;
  const hasLines = file && (file.addedLines !== null || file.removedLines !== null);
  const range = readEvidence?.range;
  return {
    type: 'line',
    icon: act ? 'browser' : kind,
    part: partOf(tool),
    title,
    quote,
    about: about.filter(Boolean).join(' · ') || undefined,
    details: [
      ...textDetail(publicDetail !== told && !hasLines ? publicDetail : null),
      ...commandDetails(tool, t),
      ...webDetails(tool, t),
      ...pictureDetails(tool),
      ...(hasLines && path
        ? [{ type: 'file' as const, path, added: file.addedLines, removed: file.removedLines }]
        : []),
      ...textDetail(range && t.lines(range.from, range.to)),
      ...feedbackDetails(tool, speech),
      ...outcomeDetails(tool, speech, isAsked),
    ],
  };
}
