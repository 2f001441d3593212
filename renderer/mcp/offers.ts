import { lazy } from 'react';
import { DownloadIcon, PlugIcon, PlusIcon, SearchIcon, SparkIcon, ToolIcon } from '../design/icons.tsx';
import { openView } from '../page/openView.ts';
import type { Offers } from '../page/slots.ts';
import { route } from '../state/stores.ts';
import { connectorCatalog } from './catalog/catalog.ts';
import { connectorsWords } from './catalog/connectorsWords.ts';
import { turnOf } from './catalog/turn.ts';
import { importWords } from './importing/importWords.ts';
import { skillCatalog, titleOf } from './skills/skills.ts';
import { skillsWords } from './skills/skillsWords.ts';
import { chatTools } from './tools/chatToolsOffer.ts';
import { toolsWords } from './tools/toolsWords.ts';

const nameOf = (ref: unknown) =>
  connectorCatalog.get().answer?.list.find(({ serverId }) => serverId === ref)?.name ?? String(ref);

/** So many are named, and the others counted. */
const NAMED = 2;

export const offers: Offers = {
  starts: [
    {
      id: 'services',
      icon: PlugIcon,
      words: connectorsWords.yourServices,
      about() {
        const names = (connectorCatalog.get().answer?.list ?? []).map(({ name }) => name);
        if (names.length === 0) return connectorsWords.connectMail;
        const more = names.length - NAMED;
        if (more <= 0) return names.join(', ');
        const first = names.slice(0, NAMED);
        return { zh: `${first.join('、')} 等 ${names.length} 项`, en: `${first.join(', ')} and ${more} more` };
      },
      run: () => route.openSettings('connectors'),
      isThere: connectorCatalog.isThere,
      watch: connectorCatalog.subscribe,
    },
  ],
  settings: [
    {
      id: 'connectors',
      group: 'assistant',
      icon: PlugIcon,
      words: connectorsWords.page,
      Page: lazy(async () => ({ default: (await import('./ConnectorsPage.tsx')).ConnectorsPage })),
      badge: () => connectorCatalog.get().answer?.list.filter(one => turnOf(one)).length ?? 0,
      isThere: () => connectorCatalog.isThere() || skillCatalog.isThere(),
      watch: changed => {
        const stops = [connectorCatalog.subscribe(changed), skillCatalog.subscribe(changed)];
        return () => {
          for (const stop of stops) stop();
        };
      },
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
      kind: 'import-connectors',
      icon: DownloadIcon,
      wish: 440,
      title: () => importWords.title,
      Body: lazy(async () => ({ default: (await import('./importing/ImportBody.tsx')).ImportBody })),
    },
    {
      kind: 'add-connector',
      icon: PlusIcon,
      wish: 440,
      title: () => connectorsWords.add,
      Body: lazy(async () => ({ default: (await import('./adding/AddBody.tsx')).AddBody })),
    },
    {
      kind: 'skill',
      icon: SparkIcon,
      wish: 440,
      title: ref => titleOf(String(ref).split(' ').at(-1) ?? ''),
      Body: lazy(async () => ({ default: (await import('./skills/SkillBody.tsx')).SkillBody })),
    },
    {
      kind: 'write-skill',
      icon: SparkIcon,
      wish: 560,
      title: ref => (ref === null ? skillsWords.newSkill : titleOf(String(ref).split(' ').at(-1) ?? '')),
      Body: lazy(async () => ({ default: (await import('./skills/WriteSkill.tsx')).WriteSkill })),
    },
    {
      kind: 'tools',
      icon: ToolIcon,
      wish: 440,
      title: () => toolsWords.tools,
      Body: lazy(async () => ({ default: (await import('./tools/ToolsBody.tsx')).ToolsBody })),
    },
    {
      kind: 'chat-tools',
      icon: ToolIcon,
      wish: 440,
      title: () => toolsWords.hereTitle,
      Body: lazy(async () => ({ default: (await import('./tools/ChatTools.tsx')).ChatTools })),
    },
  ],
  chatActions: [
    {
      id: 'tools',
      group: 'uses',
      words: toolsWords.here,
      run: chat => openView('chat-tools', chat),
      isThere: chat => chat !== '' && !chatTools.get().isOff,
      watch: chatTools.subscribe,
    },
  ],
};
