import { firstValue } from '../../shared/reading/loose.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { part } from '../page/answers.ts';
import { isComing, useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { sentences } from '../words/sentences.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { accountWords } from './accountWords.ts';

/** What a person would miss, by the names that the service gives its parts. */
const PARTS = {
  modelGateway: 'modelGateway',
  chatSync: 'chatSync',
  sandbox: 'sandbox',
  mcpConnectorBroker: 'connectors',
  tokenMetering: 'metering',
  billing: 'billing',
} as const;

const partsOf = (profile: unknown) => {
  const services = isRecord(profile) ? own(profile, 'services') : null;
  return (Object.keys(PARTS) as (keyof typeof PARTS)[]).map(name => {
    const one = isRecord(services) ? own(services, name) : null;
    return { name, status: isRecord(one) ? own(one, 'status') : null };
  });
};

/** What the service lacks at the moment, and under which name it keeps what belongs to the account. */
export function Service() {
  const t = useWords(accountWords);
  const language = useLanguage();
  const profile = useAnswer(() => part(api.auth.getServiceProfile(), it => it.profile));
  const pool = useAnswer(() => part(api.auth.getAccountUserPool(), it => it.userPool));
  if (isComing(profile) || isComing(pool)) return null;
  const space = pool.answer ? firstValue(pool.answer, 'syncNamespace namespace userPoolId', text(300)) : undefined;
  const lacking = partsOf(profile.answer).filter(({ status }) => status === 'unavailable' || status === 'degraded');
  if (!space && lacking.length === 0) return null;
  return (
    <Card title={t.service}>
      {lacking.map(({ name, status }) => (
        <CardRow key={name} label={t[PARTS[name]]} about={status === 'degraded' ? t.limited : t.notThere}>
          {null}
        </CardRow>
      ))}
      {space && (
        <CardRow label={t.space} about={sentences([t.spaceAbout, space], { language })}>
          <CopyButton text={() => space} />
        </CardRow>
      )}
    </Card>
  );
}
