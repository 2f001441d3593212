import { lazy } from 'react';
import { ModelIcon } from '../../design/icons.tsx';
import type { Offers } from '../../page/slots.ts';
import { settingsWords } from '../../words/settings.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'models',
      group: 'assistant',
      icon: ModelIcon,
      words: settingsWords.models,
      Page: lazy(async () => ({ default: (await import('./ModelsPage.tsx')).ModelsPage })),
    },
  ],
};
