/** What a component refers to: its data, the evidence behind it, and what its buttons do. */
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  ACTION_REF_PATTERNS,
  DATA_REF_PATTERNS,
  UI_COMPONENT_ACTION_KINDS,
  UI_COMPONENT_DATA_REF_KINDS,
  UI_COMPONENT_EVIDENCE_KINDS,
  UI_FOLLOWUP_ACTION,
} from '../../../core-contracts/ui-components/values.ts';
import {
  exact,
  isRecord,
  list,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  refuse,
  where,
} from '../../../shared/reading/read.ts';
import { code, count, is, oneOf, text } from '../../../shared/reading/values.ts';
import { componentId, oneLine } from './forms.ts';

const limits = UI_COMPONENT_LIMITS;
const ref = oneLine(limits.refChars);

const fits = (patterns: ReadonlyMap<string, RegExp>, kind: string, value: string) =>
  patterns.get(kind)?.test(value) ?? true;

// assumed: a part of the data, such as the pages of a document.
const range = where(record({ unit: orNull(code(32)), from: count, to: count }), ({ from, to }) => from <= to);

export interface UiDataRef {
  kind: (typeof UI_COMPONENT_DATA_REF_KINDS)[number];
  /** Null when the data lie in the component itself. */
  ref: string | null;
  range: Read<typeof range> | null;
}
const dataKind = oneOf(UI_COMPONENT_DATA_REF_KINDS);
const dataPatterns = new Map(Object.entries(DATA_REF_PATTERNS));

export const dataRef: Reader<UiDataRef> = (value, issues) => {
  if (!isRecord(value)) return refuse(issues);
  const kind = dataKind(value.kind);
  if (kind === 'inline') return Object.hasOwn(value, 'ref') ? refuse(issues) : { kind, ref: null, range: null };
  const named = ref(value.ref);
  if (!kind || !named || !fits(dataPatterns, kind, named)) return refuse(issues);
  const part = Object.hasOwn(value, 'range') ? range(value.range) : null;
  return part === undefined || (part === null && kind === 'document')
    ? refuse(issues)
    : { kind, ref: named, range: part };
};
export const readDataRef = (value: unknown): UiDataRef | null => dataRef(value) ?? null;

const evidence = or(
  readable(record({ kind: oneOf(UI_COMPONENT_EVIDENCE_KINDS), ref }), { keep: limits.evidenceRefs }),
  [],
);
export type UiEvidenceRef = Read<typeof evidence>[number];
export const readEvidenceRefs = (value: unknown): UiEvidenceRef[] => evidence(value);

const label = oneLine(limits.actionLabelChars);
const actionPatterns = new Map(Object.entries(ACTION_REF_PATTERNS));

/** Sends a new message that is made of the template and of what the user set in the component. */
const followup = exact({
  kind: is(UI_FOLLOWUP_ACTION),
  ref: componentId,
  label,
  template: where(
    text(UI_COMPONENT_V11_READ_LIMITS.followupTemplateChars),
    template => !/[\u0000-\u0008\u000b-\u001f\u007f]/.test(template),
  ),
});
const otherAction = where(record({ kind: oneOf(UI_COMPONENT_ACTION_KINDS), ref, label: orNull(label) }), action =>
  fits(actionPatterns, action.kind, action.ref),
);
export type UiActionRef = Read<typeof followup> | Read<typeof otherAction>;
const action: Reader<UiActionRef> = (value, issues) =>
  isRecord(value) && value.kind === UI_FOLLOWUP_ACTION ? followup(value, issues) : otherAction(value, issues);

const actions = list(action, limits.actionRefs);
/** Actions are named by their place, so one that does not read takes all of them along. */
export const readActionRefs = (value: unknown): UiActionRef[] => actions(value) ?? [];
