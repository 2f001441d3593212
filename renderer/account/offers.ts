import { lazy } from 'react';
import { UserIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { settingsWords } from '../words/settings.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'account',
      group: 'account',
      icon: UserIcon,
      words: settingsWords.account,
      Page: lazy(async () => ({ default: (await import('./AccountPage.tsx')).AccountPage })),
    },
  ],
};
