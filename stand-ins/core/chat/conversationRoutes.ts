import { conversationRoutes } from '../../../core-contracts/conversations/routes.ts';
import { CONVERSATION_LIST_LIMIT, MESSAGE_PAGE } from '../../../core-contracts/conversations/values.ts';
import type { Core } from '../core.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import type { Conversation } from './conversations.ts';

/** A conversation as Core tells it: some readers look at the top, some below `metadata`. */
function tell(conversation: Conversation, queued: boolean) {
  const { userId: _, madeUp: __, placement, pinnedAt, messageCount, lastMessagePreview, ...metadata } = conversation;
  const { conversationId, createdAt, updatedAt, version, title } = conversation;
  const nodeId = placement.startsWith('device:') ? placement.slice('device:'.length) : null;
  const seen = conversation.lastSeenAt;
  const view = { pinned: pinnedAt !== null, pinnedAt, unread: seen !== null && updatedAt > seen };
  return {
    conversationId,
    title,
    version,
    createdAt,
    updatedAt,
    messageCount,
    lastMessagePreview,
    placement: nodeId ? { kind: 'device', nodeId } : { kind: 'cloud' },
    live: { state: queued ? 'queued_on_device' : 'idle' },
    metadata: { ...metadata, ...view },
  };
}

export function conversationHandlers({ accounts, artifacts, conversations, devices, deviceQueue, clock }: Core) {
  const told = (one: Conversation) => tell(one, deviceQueue.waitingIn(one.conversationId).length > 0);
  const text = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : null);

  return serve(conversationRoutes, accounts.signedIn, {
    create({ body, account }) {
      const conversationId = text(body['conversationId']);
      if (!conversationId) return refuse(400, 'conversation_invalid', 'A conversation needs an id.');
      const made = conversations.create({
        conversationId,
        userId: account.userId,
        title: text(body['title']),
        projectId: text(body['projectId']),
      });
      return made
        ? ok({ conversation: told(made) })
        : refuse(409, 'conversation_conflict', 'This conversation belongs to somebody else.');
    },
    list({ account, values }) {
      const all = conversations.of(account.userId);
      const placed = values.placement ? all.filter(one => one.placement === values.placement) : all;
      const from = values.before ? placed.findIndex(one => cursorOf(one) === values.before) + 1 : 0;
      const limit = Math.min(Number(values.limit ?? CONVERSATION_LIST_LIMIT), CONVERSATION_LIST_LIMIT);
      const page = placed.slice(from, from + limit);
      const more = placed.length > from + limit;
      return ok({ conversations: page.map(told), nextCursor: more ? cursorOf(page.at(-1)!) : null });
    },
    delete({ account, values }) {
      if (!conversations.get(values.conversationId, account.userId)) return notFound('conversation');
      conversations.delete(values.conversationId);
      return ok();
    },
    metadata: {
      GET({ account, values }) {
        const found = conversations.get(values.conversationId, account.userId);
        return found ? ok({ conversation: told(found) }) : notFound('conversation');
      },
      PATCH({ account, values, body }) {
        const found = conversations.get(values.conversationId, account.userId);
        if (!found) return notFound('conversation');
        const { expectedVersion, pinned, title, projectId } = body;
        const now = new Date(clock.now()).toISOString();
        // Pinning is a matter of the view: it needs no version and leaves it.
        const viewed = typeof pinned === 'boolean' ? { ...found, pinnedAt: pinned ? now : null } : found;
        const changes = {
          ...(title === undefined ? {} : { title: text(title), titleSource: 'user' as const }),
          ...(projectId === undefined ? {} : { projectId: text(projectId) }),
        };
        if (Object.keys(changes).length === 0) {
          if (typeof pinned !== 'boolean') return refuse(400, 'conversation_metadata_invalid', 'Nothing to change.');
          conversations.put(viewed);
          return ok({ conversation: told(viewed) });
        }
        if (expectedVersion !== found.version) {
          return refuse(409, 'conversation_version_conflict', 'The conversation has changed.', {
            version: found.version,
          });
        }
        const changed = { ...viewed, ...changes, version: found.version + 1 };
        conversations.put(changed);
        return ok({ conversation: told(changed) });
      },
    },
    hydrate({ account, values }) {
      const found = conversations.get(values.conversationId, account.userId);
      if (!found) return notFound('conversation');
      return ok({
        ...page(found, Number.POSITIVE_INFINITY, Number(values.messageLimit)),
        artifactPage: artifacts.page(found.conversationId),
        autoTitle: found.titleSource === 'auto' ? { value: found.title } : null,
      });
    },
    messages({ account, values }) {
      const found = conversations.get(values.conversationId, account.userId);
      return found
        ? ok(page(found, Number(values.beforeConversationSeq), Number(values.limit)))
        : notFound('conversation');
    },
    lastSeen({ account, values }) {
      const found = conversations.get(values.conversationId, account.userId);
      if (!found) return notFound('conversation');
      const seen = { ...found, lastSeenAt: new Date(clock.now()).toISOString() };
      conversations.put(seen);
      return ok({ conversation: told(seen) });
    },
    carryOver({ account, values, body }) {
      const found = conversations.get(values.conversationId, account.userId);
      if (!found) return notFound('conversation');
      const from = found.title ?? found.conversationId;
      const made = conversations.create({
        conversationId: `conversation-${crypto.randomUUID()}`,
        userId: account.userId,
        title: body['language'] === 'zh' ? `续：${from}` : `Continued: ${from}`,
        projectId: found.projectId,
      })!;
      return ok({ conversation: told(made) });
    },
    groups({ account }) {
      const placements = new Set(conversations.of(account.userId).map(one => one.placement));
      const nameOf = (placement: string) =>
        devices.ofNode(placement.slice('device:'.length), account.userId)?.told['device_name'] ?? null;
      const all = [...new Set(['cloud', ...placements])];
      return ok({ groups: all.map(placement => ({ placement, name: nameOf(placement) })) });
    },
  });

  /** The newest messages before a place, with the runs and decisions that they name. */
  function page({ conversationId }: Conversation, before: number, wanted: number) {
    const limit = Math.max(1, Math.min(wanted, MESSAGE_PAGE));
    const { messages, runs } = conversations.history(conversationId);
    const older = messages.filter(one => one.conversationSeq < before);
    const shown = older.slice(-limit);
    const named = [...new Set(shown.map(one => one.runId))].flatMap(runId => runs[runId] ?? []);
    const hasMoreMessages = older.length > shown.length;
    return {
      conversationId,
      messages: shown,
      runs: named.map(one => one.run),
      routeDecisions: named.flatMap(one => (one.routeDecision ? [{ runId: one.run.runId, ...one.routeDecision }] : [])),
      hasMoreMessages,
      beforeConversationSeq: hasMoreMessages ? shown[0]!.conversationSeq : null,
      limit,
      referencedArtifacts: artifacts.namedBy(shown),
    };
  }
}

const cursorOf = (conversation: Conversation) => Buffer.from(conversation.conversationId).toString('base64url');
