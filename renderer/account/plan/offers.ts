import { lazy } from 'react';
import { CardIcon } from '../../design/icons.tsx';
import type { Offers } from '../../page/slots.ts';
import { settingsWords } from '../../words/settings.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'plan',
      group: 'account',
      icon: CardIcon,
      words: settingsWords.plan,
      Page: lazy(async () => ({ default: (await import('./PlanPage.tsx')).PlanPage })),
    },
  ],
};
