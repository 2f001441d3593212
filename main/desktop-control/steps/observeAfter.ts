import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { recordOf } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_OBSERVE_AFTER_LIMITS = Object.freeze({ settleMaxMs: 3000, settleMinMs: 400, settlePollMs: 100 });
export const DESKTOP_OBSERVE_AFTER_ACTIONS: ReadonlySet<string> = new Set([
  'desktop.click',
  'desktop.type',
  'desktop.key',
  'desktop.scroll',
  'desktop.open_app',
  'desktop.open_url',
]);

/** What Core wants to see once the step is done, without asking for a step of its own. */
export interface DesktopObserveAfterV1 {
  grid: boolean;
  elements: boolean;
  settleMaxMs: number;
  displayId?: number;
}

const isWhole = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= most;

export function readDesktopObserveAfter(capability: string, params: JsonRecord): DesktopObserveAfterV1 | null {
  const { observeAfter, drag, target, fileDialog, window } = params;
  if (observeAfter === undefined || observeAfter === null) return null;
  const { grid, elements, settleMaxMs, displayId } = recordOf(observeAfter);
  const cannotCarryIt =
    !DESKTOP_OBSERVE_AFTER_ACTIONS.has(capability) ||
    (capability === 'desktop.click' && (isRecord(drag) || recordOf(target)['kind'] === 'menu')) ||
    (capability === 'desktop.type' && fileDialog === true) ||
    (capability === 'desktop.open_app' && isRecord(window));
  if (
    cannotCarryIt ||
    typeof grid !== 'boolean' ||
    typeof elements !== 'boolean' ||
    !isWhole(settleMaxMs, DESKTOP_OBSERVE_AFTER_LIMITS.settleMaxMs) ||
    !(displayId === undefined || isWhole(displayId, 15))
  ) {
    throw new DesktopControlError('desktop_control_params_invalid', 'The observation after the action is invalid.');
  }
  return { grid, elements, settleMaxMs, ...(displayId !== undefined && { displayId }) };
}
