import { useMemo } from 'react';
import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import { CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useChanges } from '../../page/useChanges.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { usageWords } from './usageWords.ts';

type Profile = UserInsights['profile'];

export interface TimezoneProps {
  of: Profile;
  again(): Promise<Profile | null>;
}

/** In which a person's days begin and end, for the year above it. */
export function Timezone({ of, again }: TimezoneProps) {
  const t = useWords(usageWords);
  const changing = useChanges({ answer: of, again }, ({ timezone }) =>
    api.auth.updateUserInsightsTimezone(timezone ?? 'UTC'),
  );
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const shown = (changing.shown ?? of).timezone ?? 'UTC';
  const options = useMemo(() => {
    const zones = new Set([here, shown, 'UTC', ...Intl.supportedValuesOf('timeZone')]);
    return [...zones].map(value => ({
      value,
      label: value.replaceAll('_', ' '),
      ...(value === here && { detail: t.thisComputer }),
    }));
  }, [here, shown, t]);
  return (
    <>
      <CardRow label={t.timezone} about={t.timezoneAbout}>
        <Select
          label={t.timezone}
          value={shown}
          options={options}
          onValue={next => void changing.change({ timezone: next })}
        />
      </CardRow>
      <Refused refusal={changing.refusal}>{t.notChanged}</Refused>
    </>
  );
}
