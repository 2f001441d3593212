/** What somebody wrote in one message, as the fields of a form that a connector describes. */
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';

type Value = string | number | boolean | string[];
export interface Field {
  name: string;
  title: string;
  type: string;
  isRequired: boolean;
  choices: { value: string; title: string }[];
}

export function fieldsOf(schema: JsonRecord): Field[] {
  const { properties, required } = schema;
  return Object.entries(isRecord(properties) ? properties : {}).map(([name, of]) => {
    const property = isRecord(of) ? of : {};
    const { title, type, items } = property;
    const offers = isRecord(items) ? items : property;
    const named = offers['oneOf'] ?? offers['anyOf'];
    return {
      name,
      title: typeof title === 'string' ? title : name,
      type: String(type),
      isRequired: Array.isArray(required) && required.includes(name),
      choices: Array.isArray(named)
        ? named.filter(isRecord).map(one => ({ value: String(one['const']), title: String(one['title']) }))
        : (Array.isArray(offers['enum']) ? offers['enum'] : []).map(one => ({
            value: String(one),
            title: String(one),
          })),
    };
  });
}

/** `name: Mia` in lines or between commas. Anything else is what it wants to know first. */
export function filledIn(schema: JsonRecord, text: string): Record<string, Value> {
  const fields = fieldsOf(schema);
  const byName = (word: string) =>
    fields.find(({ name, title }) => [name, title].some(one => one.toLowerCase() === word.trim().toLowerCase()));
  const named = text.split(/[\n,，]/).flatMap(part => {
    const [, word = '', value = ''] = /^([^:=：]+)[:=：](.*)$/s.exec(part) ?? [];
    const field = byName(word);
    return field ? [[field.name, readValue(field, value.trim())] as const] : [];
  });
  const first = fields.find(({ isRequired }) => isRequired) ?? fields[0];
  if (named.length > 0 || !first || text.trim() === '') return Object.fromEntries(named);
  return { [first.name]: readValue(first, text.trim()) };
}

function readValue({ type, choices }: Field, text: string): Value {
  const chosen = (word: string) =>
    choices.find(({ value, title }) => [value, title].some(one => one.toLowerCase() === word.toLowerCase()))?.value ??
    word;
  if (type === 'boolean') return /^(?:yes|true|1|是)/i.test(text);
  // What is no number the connector refuses in its own words.
  if (type === 'number' || type === 'integer') return Number.isNaN(Number(text)) ? text : Number(text);
  return type === 'array' ? text.split(/\s*[;；、]\s*/).map(chosen) : chosen(text);
}
