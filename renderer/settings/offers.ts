import { lazy } from 'react';
import { DeviceIcon, GearIcon, HelpIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { settingsWords } from '../words/settings.ts';

export const offers: Offers = {
  settings: [
    {
      id: 'general',
      group: null,
      icon: GearIcon,
      words: settingsWords.general,
      Page: lazy(async () => ({ default: (await import('./GeneralPage.tsx')).GeneralPage })),
    },
    {
      id: 'devices',
      group: 'computer',
      icon: DeviceIcon,
      words: settingsWords.devices,
      title: settingsWords.ofComputer,
      Page: lazy(async () => ({ default: (await import('./DevicePage.tsx')).DevicePage })),
    },
    {
      id: 'support',
      group: 'help',
      icon: HelpIcon,
      words: settingsWords.support,
      Page: lazy(async () => ({ default: (await import('./SupportPage.tsx')).SupportPage })),
    },
  ],
};
