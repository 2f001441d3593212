import { lazy } from 'react';
import { PlugIcon, PlusIcon, SearchIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { connectorCatalog, turnOf } from './catalog/catalog.ts';
import { connectorsWords } from './catalog/connectorsWords.ts';

const nameOf = (ref: unknown) =>
  connectorCatalog.get().answer?.list.find(({ serverId }) => serverId === ref)?.name ?? String(ref);

export const offers: Offers = {
  settings: [
    {
      id: 'connectors',
      group: 'assistant',
      icon: PlugIcon,
      words: connectorsWords.page,
      Page: lazy(async () => ({ default: (await import('./ConnectorsPage.tsx')).ConnectorsPage })),
      badge: () => connectorCatalog.get().answer?.list.filter(one => turnOf(one)).length ?? 0,
      isThere: () => connectorCatalog.get().isThere,
      watch: connectorCatalog.subscribe,
    },
  ],
  views: [
    {
      kind: 'connector',
      icon: PlugIcon,
      wish: 440,
      title: nameOf,
      Body: lazy(async () => ({ default: (await import('./one/ConnectorBody.tsx')).ConnectorBody })),
      watch: connectorCatalog.subscribe,
    },
    {
      kind: 'find-connector',
      icon: SearchIcon,
      wish: 440,
      title: () => connectorsWords.findMore,
      Body: lazy(async () => ({ default: (await import('./adding/FindBody.tsx')).FindBody })),
    },
    {
      kind: 'add-connector',
      icon: PlusIcon,
      wish: 440,
      title: () => connectorsWords.add,
      Body: lazy(async () => ({ default: (await import('./adding/AddBody.tsx')).AddBody })),
    },
  ],
};
