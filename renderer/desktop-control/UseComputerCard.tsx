import type { DesktopControlGrantV1 } from '../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { useStore } from '../state/createStore.ts';
import { dateOf } from '../words/dates.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { desktopWords } from './desktopWords.ts';
import { CONFLICT, canUseApps, changeGrant, grant, readGrant } from './grant.ts';

/** Whether VeskBrell may use this computer, until when, and the way to take it back. */
export function UseComputerCard() {
  const t = useWords(desktopWords);
  const { feature, grant: held } = useStore(grant, status => status);
  const since = useSince(held);
  const about = canUseApps ? t.about : t.aboutLooking;
  const asked = useAnswer(readGrant);
  const { shown, refusal, change } = useChanges(
    { answer: held, again: async () => (await asked.again())?.grant ?? null },
    ({ state, sensitiveStepsAsk }) =>
      changeGrant({
        ...(state && state !== 'never' && { state }),
        ...(sensitiveStepsAsk !== undefined && { sensitiveStepsAsk }),
      }),
  );
  // Core does not offer it.
  if (feature === 'off') return null;
  if (!shown) {
    return (
      <Card title={t.title} about={about}>
        <Answered of={asked}>{() => null}</Answered>
      </Card>
    );
  }
  return (
    <Card title={t.title} about={about}>
      <CardRow label={t.mayUse} about={since}>
        <Switch
          label={t.mayUse}
          checked={shown.state === 'granted'}
          onChecked={wish => void change({ state: wish ? 'granted' : 'revoked' })}
        />
      </CardRow>
      <CardRow label={t.sensitive} about={canUseApps && t.sensitiveAbout}>
        <Switch
          label={t.sensitive}
          checked={shown.sensitiveStepsAsk}
          onChecked={sensitiveStepsAsk => void change({ sensitiveStepsAsk })}
        />
      </CardRow>
      <Refused refusal={refusal}>{refusal?.code === CONFLICT ? t.changedElsewhere : t.notSaved}</Refused>
    </Card>
  );
}

function useSince(held: DesktopControlGrantV1 | null): string {
  const t = useWords(desktopWords);
  const language = useLanguage();
  if (held?.state === 'granted' && held.grantedAt) return t.granted(dateOf(held.grantedAt, language));
  if (held?.state === 'revoked' && held.revokedAt) {
    const date = dateOf(held.revokedAt, language);
    return held.revokedFrom === 'remote_owner' ? t.revokedElsewhere(date) : t.revoked(date);
  }
  return t.never;
}
