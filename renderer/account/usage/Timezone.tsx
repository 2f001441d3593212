import { useMemo } from 'react';
import { CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { usageWords } from './usageWords.ts';

export interface TimezoneProps {
  timezone: string | null;
  onChanged(): void;
}

/** In which a person's days begin and end, for the year above it. */
export function Timezone({ timezone, onChanged }: TimezoneProps) {
  const t = useWords(usageWords);
  const changing = useAction(api.auth.updateUserInsightsTimezone);
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const shown = changing.answer?.profile?.timezone ?? timezone ?? 'UTC';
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
          disabled={changing.isBusy}
          onValue={async next => {
            if (await changing.run(next)) onChanged();
          }}
        />
      </CardRow>
      <Refused refusal={changing.refusal}>{t.notChanged}</Refused>
    </>
  );
}
