import { lazy } from 'react';
import { ListIcon } from '../../design/icons.tsx';
import type { Offers } from '../../page/slots.ts';
import { accessWords } from './accessWords.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'access',
      group: 'computer',
      icon: ListIcon,
      words: accessWords.access,
      Page: lazy(async () => ({ default: (await import('./AccessPage.tsx')).AccessPage })),
    },
  ],
};
