import { lazy } from 'react';
import { ShieldIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { session } from '../state/stores.ts';
import { settingsWords } from '../words/settings.ts';

/** Core asks for more than a role; this only spares others a page that refuses them. */
const ADMINISTRATORS: ReadonlySet<unknown> = new Set(['admin', 'superadmin']);

export const offers: Offers = {
  settings: [
    {
      id: 'admin',
      group: 'help',
      icon: ShieldIcon,
      words: settingsWords.admin,
      Page: lazy(() => import('./AdminPage.tsx')),
      isThere: () => ADMINISTRATORS.has(session.get().user?.['role']),
      watch: session.subscribe,
    },
  ],
};
