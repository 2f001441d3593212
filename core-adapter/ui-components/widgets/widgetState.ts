/** What a widget keeps with Core, and how it asks the page for it. */
import { UI_TOOLS_SAVE_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  UI_COMPONENT_STATE_TYPE,
  UI_SANDBOX_STATE_RESULT_TYPE,
  UI_WIDGET_PROTOCOL,
} from '../../../core-contracts/ui-components/values.ts';
import { exact, isRecord, nullable, type Reader, refuse, variants } from '../../../shared/reading/read.ts';
import { count, int, is, like, text, time } from '../../../shared/reading/values.ts';
import { type UiComponentAsked, wasAsked } from '../componentState.ts';
import { componentId } from '../specs/forms.ts';
import { utf8Bytes } from '../specs/mermaidSpec.ts';

export const UI_TOOLS_SAVE_SANDBOX_PROTOCOL = UI_WIDGET_PROTOCOL;
export type UiJsonIssue = 'too_deep' | 'not_finite' | 'not_plain' | 'not_json';

/**
 * Why a value is no plain JSON, by the first thing that is not. Few objects can hold each other a million times over, so
 * `fine` keeps how deep each was found to be in order.
 */
export function uiJsonValueIssue(value: unknown, depth = 0, fine = new Map<object, number>()): UiJsonIssue | null {
  if (depth > UI_TOOLS_SAVE_LIMITS.sandboxStateDepth) return 'too_deep';
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return null;
  if (typeof value === 'number') return Number.isFinite(value) ? null : 'not_finite';
  if (typeof value !== 'object') return 'not_json';
  if ((fine.get(value) ?? -1) >= depth) return null;
  if (isRecord(value)) {
    const prototype = Object.getPrototypeOf(value);
    if (prototype !== null && prototype !== Object.prototype) return 'not_plain';
  }
  for (const member of Array.isArray(value) ? value : Object.values(value)) {
    const issue = uiJsonValueIssue(member, depth + 1, fine);
    if (issue) return issue;
  }
  fine.set(value, depth);
  return null;
}

/** Whether Core keeps so much for a widget. Counts no further than that. */
export function fitsSandboxState(state: unknown): boolean {
  let left: number = UI_TOOLS_SAVE_LIMITS.sandboxStateBytes;
  const take = (value: unknown): boolean => {
    if (typeof value === 'string' && value.length > left) return false;
    if (typeof value !== 'object' || value === null) left -= utf8Bytes(JSON.stringify(value));
    else if (Array.isArray(value)) {
      left -= Math.max(2, value.length + 1);
      return left >= 0 && value.every(take);
    } else {
      const members = Object.entries(value);
      left -= Math.max(2, members.length * 2 + 1);
      return left >= 0 && members.every(([name, member]) => take(name) && take(member));
    }
    return left >= 0;
  };
  return take(state);
}
const json: Reader<unknown> = (value, issues) => (uiJsonValueIssue(value) === null ? value : refuse(issues));

const about = {
  protocol: is(UI_TOOLS_SAVE_SANDBOX_PROTOCOL),
  componentId,
  requestId: like(/^[A-Za-z0-9_.:-]+$/, UI_TOOLS_SAVE_LIMITS.requestIdChars),
};
const message = variants('type', {
  'state.load': exact({ ...about, type: is('state.load') }),
  'state.save': exact({ ...about, type: is('state.save'), state: json }),
});
export type UiSandboxStateMessage =
  { type: 'state.load'; requestId: string } | { type: 'state.save'; requestId: string; state: unknown };

export function readUiSandboxStateMessage(value: unknown, id: string): UiSandboxStateMessage | null {
  const sent = message(value);
  if (!sent || sent.componentId !== id) return null;
  const { type, requestId } = sent;
  return type === 'state.load' ? { type, requestId } : { type, requestId, state: sent.state };
}

export type UiSandboxStateOutcome = { ok: false; reasonCode: string } | { ok: true; revision: number; state?: unknown };
export const uiSandboxStateResult = (id: string, requestId: string, outcome: UiSandboxStateOutcome) => ({
  protocol: UI_TOOLS_SAVE_SANDBOX_PROTOCOL,
  type: UI_SANDBOX_STATE_RESULT_TYPE,
  componentId: id,
  requestId,
  ...outcome,
});

const state = exact({
  type: is(UI_COMPONENT_STATE_TYPE),
  runId: text(512),
  componentId,
  revision: count,
  state: nullable(exact({ kind: is('sandbox'), data: json })),
  byteLength: int(0, UI_TOOLS_SAVE_LIMITS.sandboxStateBytes),
  updatedAt: nullable(time),
});
export interface UiSandboxComponentState extends UiComponentAsked {
  revision: number;
  data: unknown;
  stored: boolean;
  byteLength: number;
  updatedAt: string | null;
}
export function readUiSandboxComponentState(value: unknown, asked: UiComponentAsked): UiSandboxComponentState | null {
  const read = state(value);
  if (!read || !wasAsked(read, asked)) return null;
  const { runId, componentId, revision, state: held, byteLength, updatedAt } = read;
  const stored = held !== null;
  if ((revision !== 0) !== stored || (updatedAt !== null) !== stored) return null;
  return { runId, componentId, revision, data: held?.data ?? null, stored, byteLength, updatedAt };
}
