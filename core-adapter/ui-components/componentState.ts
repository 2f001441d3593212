/** Reads what Core keeps of a component for the user: ticks in a checklist, the place in a list of steps. */
import { UI_COMPONENT_V11_READ_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import { UI_COMPONENT_STATE_TYPE } from '../../core-contracts/ui-components/values.ts';
import { exact, list, nullable, type Read, readable, to, variants, where } from '../../shared/reading/read.ts';
import { int, is, text } from '../../shared/reading/values.ts';
import { componentId, itemId } from './specs/forms.ts';

const limits = UI_COMPONENT_V11_READ_LIMITS;

const stateValue = variants('kind', {
  checklist: exact({ kind: is('checklist'), checked: list(itemId, limits.checklistItems) }),
  steps: exact({ kind: is('steps'), current: itemId, completed: list(itemId, limits.stepsItems) }),
});
export type UiComponentStateValue = Read<typeof stateValue>;
export const readUiComponentStateValue = (value: unknown): UiComponentStateValue | null => stateValue(value) ?? null;

/** The run and the component that a caller asked about. */
export interface UiComponentAsked {
  runId: string;
  componentId: string;
}
export const wasAsked = (read: UiComponentAsked, asked: UiComponentAsked | undefined): boolean =>
  !asked || (read.runId === asked.runId && read.componentId === asked.componentId);

const state = to(
  exact({
    type: is(UI_COMPONENT_STATE_TYPE),
    runId: text(512),
    componentId,
    /** 0 while nothing is stored. */
    revision: int(0),
    state: nullable(stateValue),
    byteLength: int(0, limits.stateBytes),
    updatedAt: nullable(where(text(), value => !Number.isNaN(Date.parse(value)))),
  }),
  ({ type: _, ...rest }) =>
    (rest.revision === 0) === (rest.state === null) && (rest.state === null) === (rest.updatedAt === null)
      ? rest
      : undefined,
);
export type UiComponentState = Read<typeof state>;
export function readUiComponentState(value: unknown, asked?: UiComponentAsked): UiComponentState | null {
  const read = state(value);
  return read && wasAsked(read, asked) ? read : null;
}

const states = readable(state);
export const readUiComponentStateList = (value: unknown): UiComponentState[] | null => states(value) ?? null;
