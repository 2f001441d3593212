/** The Runner's side of the in-app browser: it asks for one action after the other, and waits where the person has the hand. */
import { LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE } from '../../../core-contracts/browser/actionRecords.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { approvalsOf } from '../approvals/approvals.ts';
import { hex } from '../proofs.ts';
import type { Runner, Subject } from '../runner.ts';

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
}

/** Asks for one action, and gives what came of it. */
export function browserActions(runner: Runner, { runId, conversationId }: BrowsingRun) {
  let seq = 0;
  return async function ask(
    tool: string,
    args: JsonRecord,
    label: string,
    confirmation?: JsonRecord,
  ): Promise<JsonRecord> {
    const answer = await runner.ask(
      'host.request',
      {
        requestId: `browser_action_${hex(16)}`,
        kind: 'browser.action',
        args: {
          ...{ runId, toolCallId: `agent_tool_call_${hex(16)}`, groupId: conversationId, seq: ++seq, tool },
          ...{ arguments: args, label, urlPolicy: 'vesk_strict_public', maskSecureFields: true },
          ...(confirmation && { confirmation }),
        },
      },
      ACTION_MS,
    );
    const result = isRecord(answer) && answer['ok'] === true ? answer['result'] : null;
    return isRecord(result) ? result : { outcome: 'failed', reason: 'browser_unavailable' };
  };
}

/** One action after the other, each by its tool, its arguments and its words. */
export function browsing(runner: Runner, run: BrowsingRun) {
  const { runId } = run;
  const ask = browserActions(runner, run);

  async function handedBack() {
    const resolution = await new Promise<string>(settle => waitsOf(runner).add({ runId, settle }));
    if (resolution !== 'handback') throw new BrowsingEnded('The user ended it.');
  }

  /** Null when the page is another one by now: look at it before going on. */
  return async function act(tool: string, args: JsonRecord, label: string): Promise<ActionDone | null> {
    let result = await ask(tool, args, label);
    if (result['outcome'] === 'confirmation_required') {
      const { category } = result;
      const subject = { summary: label, category };
      const isAllowed = await approvalsOf(runner).ask({ kind: 'browser_action', rootId: '', runId, subject });
      if (!isAllowed) throw new BrowsingEnded('The user did not allow it.');
      result = await ask(tool, args, label, { category, by: 'user', approvalId: null });
    }
    if (result['outcome'] === 'done') {
      const { url, title, text } = result;
      return { url: url as string | null, title: title as string | null, text: String(text ?? '') };
    }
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
