import { isRecord } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import { Card } from '../design/Card.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { useWords } from '../words/useWords.ts';
import { consoleAnswer, readStatus, STATUS_PARTS } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';

/** How the service is doing, fact by fact as Core tells it: what there is to tell changes with Core. */
export const Status = () => STATUS_PARTS.map(one => <StatusPart key={one} name={one} />);

function StatusPart({ name }: { name: (typeof STATUS_PARTS)[number] }) {
  const t = useWords(adminWords);
  const asked = useAnswer(() => consoleAnswer(readStatus(name), object));
  return (
    <Card title={t[name]}>
      <Answered of={asked} lines={2}>
        {({ ok: _, ...facts }) => (
          <table>
            <tbody>
              {factsOf(facts).map(([key, value]) => (
                <tr key={key}>
                  <th scope="row">{key}</th>
                  <td>{value}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </Answered>
    </Card>
  );
}

const MOST = 200;

/** `lastCheckedAt` and `not_used` as people write them. */
const plain = (name: string) =>
  /^[a-z][A-Za-z0-9]*$|^[a-z0-9]+(?:_[a-z0-9]+)+$/.test(name)
    ? name
        .replace(/_/g, ' ')
        .replace(/(?<=[a-z0-9])[A-Z]/g, letter => ` ${letter.toLowerCase()}`)
        .replace(/^./, letter => letter.toUpperCase())
    : name;

function single(value: unknown): string {
  if (typeof value === 'boolean') return value ? '✓' : '✗';
  return /^[a-z0-9]+(?:_[a-z0-9]+)+$/.test(String(value)) ? plain(String(value)) : String(value);
}

/** Every single value with the way to it. An entry of a list goes by its own name, where it has one. */
export function factsOf(value: unknown, path = ''): [key: string, value: string][] {
  const isList = Array.isArray(value);
  const parts = isList || isRecord(value) ? Object.entries(value) : null;
  if (!parts || parts.length === 0) return [[path, parts ? '–' : single(value)]];
  const within = (name: string) => (path ? `${path} · ${name}` : name);
  return parts
    .flatMap(([key, part]) => {
      const name = isList && isRecord(part) && typeof part['name'] === 'string' ? part['name'] : null;
      if (name === null) return factsOf(part, within(isList ? String(Number(key) + 1) : plain(key)));
      const { name: _, ...rest } = part as Record<string, unknown>;
      return factsOf(rest, within(plain(name)));
    })
    .slice(0, MOST);
}
