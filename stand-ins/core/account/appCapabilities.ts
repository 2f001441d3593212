import { hubBffRoutes } from '../../../core-contracts/hub/routes.ts';
import type { Core } from '../core.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

const GROUPS = [
  {
    group: 'observe',
    title: { en: 'Look at tasks, programs and logs', zh: '查看任务、程序和日志' },
    detail: { en: 'To answer questions about them', zh: '用来回答有关它们的问题' },
  },
  { group: 'control', title: { en: 'Stop tasks and programs', zh: '停止任务和程序' } },
  { group: 'chats', title: { en: 'Write into your other chats', zh: '写入你的其他对话' } },
];

/** What the assistant may do within the application: all, until the person switches something off. */
export function appCapabilityHandlers({ accounts, records }: Core) {
  const off = records.listed<string[]>('app-capabilities-off');
  const told = (userId: string) =>
    ok({ groups: GROUPS.map(one => ({ ...one, enabled: !off.get(userId)?.includes(one.group) })) });
  return serve(hubBffRoutes, accounts.signedIn, {
    appCapabilities: ({ account }) => told(account.userId),
    appCapabilityGroup({ account: { userId }, values: { appCapabilityGroup: name }, body }) {
      if (!GROUPS.some(({ group }) => group === name)) return notFound('capability_group');
      const others = (off.get(userId) ?? []).filter(one => one !== name);
      off.put(userId, body['enabled'] === true ? others : [...others, name]);
      return told(userId);
    },
  });
}
