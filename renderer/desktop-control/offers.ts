import { DeviceIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { desktopWords } from './desktopWords.ts';
import { canUseApps } from './grant.ts';
import './hand.ts';

export const offers: Offers = {
  starts: [
    {
      id: 'computer',
      icon: DeviceIcon,
      words: desktopWords.thisMac,
      about: () => desktopWords.anyApp,
      writes: desktopWords.onThisMac,
      isThere: () => canUseApps,
    },
  ],
};
