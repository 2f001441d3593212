import { isRecord } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import { Card } from '../design/Card.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { useWords } from '../words/useWords.ts';
import { readStatus, STATUS_PARTS, told } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';

/** How the service is doing, fact by fact as Core tells it: what there is to tell changes with Core. */
export const Status = () => STATUS_PARTS.map(one => <StatusPart key={one} name={one} />);

function StatusPart({ name }: { name: (typeof STATUS_PARTS)[number] }) {
  const t = useWords(adminWords);
  const asked = useAnswer(() => told(readStatus(name), object));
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

/** Every single value with the way to it, as `checks.0.name`. */
export function factsOf(value: unknown, path = ''): [key: string, value: string][] {
  const parts = Array.isArray(value) || isRecord(value) ? Object.entries(value) : null;
  if (!parts || parts.length === 0) return [[path, parts ? '–' : String(value)]];
  return parts.flatMap(([key, part]) => factsOf(part, path ? `${path}.${key}` : key)).slice(0, MOST);
}
