/** Reads a form, which describes its fields in a small subset of JSON Schema. Anything else refuses all of it. */
import { UI_COMPONENT_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { COLUMN_KEY, FORM_FIELD_KEYS, UI_FORM_FIELD_TYPES } from '../../../core-contracts/ui-components/values.ts';
import {
  either,
  isRecord,
  type JsonRecord,
  list,
  orNull,
  type Read,
  readable,
  record,
} from '../../../shared/reading/read.ts';
import { int, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { oneLine, primitive } from './forms.ts';

const fieldKeys: ReadonlySet<string> = new Set(FORM_FIELD_KEYS);
const key = like(COLUMN_KEY, 64);
const choices = readable(either(text(200, 0), number()), { keep: 50 });

const field = record({
  type: oneOf(UI_FORM_FIELD_TYPES),
  title: orNull(oneLine(80)),
  description: orNull(oneLine(200)),
  enum: (value: unknown) => {
    const read = choices(value);
    return read && read.length > 0 ? read : null;
  },
  minLength: orNull(int(0, 10_000)),
  maxLength: orNull(int(1, 10_000)),
  minimum: orNull(number()),
  maximum: orNull(number()),
  default: orNull(primitive()),
});
export type UiFormField = Read<typeof field> & { key: string; required: boolean };

export interface UiFormSpec {
  kind: 'form';
  title: string | null;
  fields: UiFormField[];
  submitActionIndex: number;
}

function readField(name: string, sent: unknown, required: ReadonlySet<unknown>): UiFormField | null {
  if (key(name) === undefined || !isRecord(sent) || !Object.keys(sent).every(one => fieldKeys.has(one))) return null;
  const read = field(sent);
  return read ? { key: name, ...read, required: required.has(name) } : null;
}

const submit = int(0, UI_COMPONENT_LIMITS.actionRefs - 1);
export function readFormSpec({ schema, submitActionIndex }: JsonRecord): UiFormSpec | null {
  const action = submit(submitActionIndex);
  if (action === undefined || !isRecord(schema) || schema.type !== 'object' || !isRecord(schema.properties))
    return null;
  const { properties } = schema;
  const names = Object.keys(properties);
  if (names.length === 0 || names.length > UI_COMPONENT_LIMITS.formFields) return null;
  const required = Array.isArray(schema.required) ? (list(text())(schema.required) ?? null) : [];
  if (!required?.every(name => Object.hasOwn(properties, name))) return null;
  const fields = names.map(name => readField(name, properties[name], new Set(required)));
  if (fields.includes(null)) return null;
  const title = oneLine(80)(schema.title) ?? null;
  return { kind: 'form', title, fields: fields as UiFormField[], submitActionIndex: action };
}
