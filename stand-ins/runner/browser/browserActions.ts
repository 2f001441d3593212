/** The Runner's side of the in-app browser: it asks for one action after the other, and waits where the person has the hand. */
import { LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE } from '../../../core-contracts/browser/actionRecords.ts';
import { inAppBrowserFactUrlV1 } from '../../../core-contracts/browser/actionRisk.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { approvalsOf } from '../approvals/approvals.ts';
import { hex } from '../proofs.ts';
import type { Runner, Subject } from '../runner.ts';
import { keptPictureOf } from '../runs/evidenceMethods.ts';

const ACTION_MS = 60_000;

interface Waits {
  runId: string;
  settle(resolution: string): void;
}
const waiting = new WeakMap<Runner, Set<Waits>>();
const waitsOf = (runner: Runner) => {
  const held = waiting.get(runner) ?? new Set<Waits>();
  waiting.set(runner, held);
  return held;
};

/** The person ended the browser's part of the run, or did not allow a step. */
export class BrowsingEnded extends Error {}

export interface ActionDone {
  url: string | null;
  title: string | null;
  text: string;
}

export interface BrowsingRun {
  runId: string;
  conversationId: string;
  /** Whether the person has not stopped it. */
  isWanted?(): Promise<boolean>;
}

interface Asked {
  /** The same where the person was asked in between. */
  toolCallId: string;
  confirmation?: JsonRecord;
}
const newCall = (): Asked => ({ toolCallId: `agent_tool_call_${hex(16)}` });

/** What Core keeps of an action: never what was typed or read. */
function factOf(tool: string, label: string, seq: number, result: JsonRecord, confirmation?: JsonRecord): JsonRecord {
  const { outcome, tabRef = null, url = null, targetRef, rect, point, page, category, field, reason } = result;
  return {
    plane: 'in_app',
    tool,
    kind: tool.replace('browser.', ''),
    tabRef,
    url: inAppBrowserFactUrlV1(url),
    label,
    seq,
    outcome,
    targetRef,
    rect,
    point,
    page,
    sensitiveField: field,
    reasonCode: reason,
    category: category ?? confirmation?.['category'],
    ...(confirmation && outcome === 'done' && { confirmed: true, confirmedBy: confirmation['by'] }),
  };
}

/** Asks for one action, and gives what came of it. */
export function browserActions(runner: Runner, { runId, conversationId }: BrowsingRun) {
  let seq = 0;
  return async function ask(
    tool: string,
    args: JsonRecord,
    label: string,
    { toolCallId, confirmation }: Asked = newCall(),
  ): Promise<JsonRecord & { fact: JsonRecord }> {
    const answer = await runner.ask(
      'host.request',
      {
        requestId: `browser_action_${hex(16)}`,
        kind: 'browser.action',
        args: {
          runId,
          toolCallId,
          groupId: conversationId,
          seq: ++seq,
          tool,
          arguments: args,
          label,
          urlPolicy: 'vesk_strict_public',
          maskSecureFields: true,
          ...(confirmation && { confirmation }),
        },
      },
      ACTION_MS,
    );
    const given = isRecord(answer) && answer['ok'] === true ? answer['result'] : null;
    const result = isRecord(given) ? given : { outcome: 'failed', reason: 'browser_unavailable' };
    return { ...result, fact: factOf(tool, label, seq, result, confirmation) };
  };
}

/**
 * What Core tells on: `{stepId, status, toolCallId, publicTitle, browserAction}` of a tool call, `{waitsFor}` with words
 * when the person is to do something in the page, and `{handedBack}` when that is over.
 */
export type TellStep = (step: JsonRecord) => void;

/** Why the person gets further than the assistant does. */
const WALLS: Readonly<Record<string, [reason: string, en: string, zh: string]>> = {
  sign_in_wall: ['sign_in', 'Please sign in on the page.', '请在页面上登录。'],
  captcha: ['verification', 'Please pass the check on the page.', '请在页面上完成验证。'],
  bot_challenge: ['bot_check', 'Please show the page that you are human.', '请在页面上完成真人检查。'],
  access_denied: ['access_denied', 'The page lets nobody in but you.', '这个页面只允许你访问。'],
};

/** One action after the other, each by its tool, its arguments and its words. */
export function browsingSteps(runner: Runner, run: BrowsingRun, tellStep: TellStep) {
  const { runId } = run;
  const ask = browserActions(runner, run);

  async function handedBack(waitsFor?: { en: string; zh: string }) {
    if (waitsFor) tellStep({ waitsFor });
    const resolution = await new Promise<string>(settle => waitsOf(runner).add({ runId, settle }));
    if (waitsFor) tellStep({ handedBack: resolution === 'handback' });
    if (resolution !== 'handback') throw new BrowsingEnded('The user ended it.');
  }

  /** Null when the page is another one by now: look at it before going on. */
  return async function act(tool: string, args: JsonRecord, label: string): Promise<ActionDone | null> {
    if ((await run.isWanted?.()) === false) throw new BrowsingEnded('The user stopped it.');
    const asked = newCall();
    const tell = (status: string, browserAction?: JsonRecord) =>
      tellStep({ stepId: `tool.${tool}`, status, toolCallId: asked.toolCallId, publicTitle: label, browserAction });
    tell('started');
    let result = await ask(tool, args, label, asked);
    // The page may have gone to another site by the time of a yes: that one is asked about, too.
    while (result['outcome'] === 'confirmation_required') {
      tell('awaiting_confirmation', result.fact);
      const { category } = result;
      const subject = { summary: label, category };
      const isAllowed = await approvalsOf(runner).ask({ kind: 'browser_action', rootId: '', runId, subject });
      if (!isAllowed) {
        tell('failed', { ...result.fact, outcome: 'declined' });
        throw new BrowsingEnded('The user did not allow it.');
      }
      result = await ask(tool, args, label, { ...asked, confirmation: { category, by: 'user', approvalId: null } });
    }
    const { page } = result;
    const wall = isRecord(page) && page['suggestedAction'] === 'user_takeover' ? WALLS[String(page['class'])] : null;
    if (wall) {
      const [reason, en, zh] = wall;
      tell('completed', { ...result.fact, outcome: 'user_takeover', userTakeover: { reason } });
      await handedBack({ en, zh });
      return null;
    }
    tell(['refused', 'failed'].includes(String(result['outcome'])) ? 'failed' : 'completed', result.fact);
    if (tool === 'browser.screenshot') {
      const kept = await keptPictureOf(runner, asked.toolCallId);
      const facts = { toolCallId: asked.toolCallId, purpose: 'after_action', screenshot: kept };
      if (kept) tellStep({ stepId: 'tool.screenshot', status: 'completed', ...facts });
    }
    if (result['outcome'] === 'done') {
      const { url, title, text } = result;
      return { url: url as string | null, title: title as string | null, text: String(text ?? '') };
    }
    // Something else stands there by now. Nothing was done, and a yes for it counts no more.
    if (result['reason'] === 'element_not_found') return null;
    const waits = ['user_takeover', 'sensitive_field'].includes(String(result['outcome']));
    if (!waits && result['reason'] !== 'taken_over') {
      throw new BrowsingEnded(String(result['message'] ?? result['reason'] ?? result['outcome']));
    }
    await handedBack();
    return null;
  };
}

export const browserMethods: Subject = runner => {
  runner.announce(LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE);
  return {
    'browser.control.resume'({ runId, resolution }) {
      const waits = waitsOf(runner);
      const found = [...waits].filter(one => one.runId === runId);
      for (const one of found) {
        waits.delete(one);
        one.settle(String(resolution));
      }
      return { resumed: found.length };
    },
  };
};
