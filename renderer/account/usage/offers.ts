import { lazy } from 'react';
import { ChartIcon } from '../../design/icons.tsx';
import type { Offers } from '../../page/slots.ts';
import { settingsWords } from '../../words/settings.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'usage',
      group: 'account',
      icon: ChartIcon,
      words: settingsWords.usage,
      Page: lazy(async () => ({ default: (await import('./UsagePage.tsx')).UsagePage })),
    },
  ],
};
