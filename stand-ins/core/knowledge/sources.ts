/** What a person gave this Core to read. */
import type { IncomingHttpHeaders } from 'node:http';
import { NAMED_AGENT_HEADER } from '../../../core-contracts/headers.ts';
import { knowledgeRoutes } from '../../../core-contracts/knowledge/routes.ts';
import { KNOWLEDGE_SOURCE_KINDS } from '../../../core-contracts/knowledge/sources.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { limitsIn } from './memories.ts';

interface Source {
  sourceId: string;
  userId: string;
  /** Of a named agent; the default one has the others. */
  veskId?: string;
  kind: 'text' | 'file' | 'url' | 'attachment';
  title: string;
  url?: string;
  text: string;
  scope?: string;
  projectId?: string;
  conversationId?: string;
  idempotencyKey?: string;
}
const agentIn = (headers: IncomingHttpHeaders) => headers[NAMED_AGENT_HEADER.toLowerCase()] as string | undefined;
/** So many characters are one piece. */
const PIECE = 2_000;

export function sourceHandlers({ accounts, attachments, records, vaults }: Core) {
  const shelf = records.listed<Source>('knowledge-sources');
  const settings = records.listed<JsonRecord>('knowledge-settings');
  const everyKind = Object.fromEntries(KNOWLEDGE_SOURCE_KINDS.map(kind => [kind, true]));
  const settingsOf = (userId: string) => ({ settings: { sourceKinds: { ...everyKind, ...settings.get(userId) } } });
  const told = ({ text, userId: _, veskId: __, idempotencyKey: ___, ...source }: Source) => ({
    ...source,
    state: 'ready',
    ...(text !== '' && { chunkId: `${source.sourceId}.0` }),
  });
  function add(of: Omit<Source, 'sourceId'>) {
    const source = { sourceId: hex('knowledge_source'), ...of };
    shelf.put(source.sourceId, source);
    return ok({ source: told(source) });
  }
  return serve(knowledgeRoutes, accounts.signedIn, {
    sources: {
      GET: ({ account, headers }) => {
        const veskId = agentIn(headers);
        const own = shelf.all().filter(one => one.userId === account.userId && one.veskId === veskId);
        return ok({ sources: own.reverse().map(told) });
      },
      POST({ account, body, headers }) {
        const veskId = agentIn(headers);
        const { title, content, fileName, contentBase64, idempotencyKey } = body as Record<string, string | undefined>;
        const of = { userId: account.userId, ...(veskId && { veskId }), ...(idempotencyKey && { idempotencyKey }) };
        const isIt = (one: Source) => one.userId === of.userId && one.idempotencyKey === idempotencyKey;
        const earlier = idempotencyKey && shelf.all().find(isIt);
        if (earlier) return ok({ source: told(earlier) });
        if (contentBase64 === undefined) {
          return add({ ...of, ...limitsIn(body), kind: 'text', title: title ?? 'Text', text: content! });
        }
        const bytes = Buffer.from(contentBase64, 'base64');
        // It reads plain text, and of other files the name.
        const text = bytes.includes(0) ? '' : bytes.toString();
        return add({ ...of, kind: 'file', title: title ?? fileName!, text });
      },
    },
    attachments({ account: { userId }, body }) {
      const id = String(body['attachmentId']);
      const held = attachments.get(id, userId);
      if (!held) return notFound('attachment');
      return add({ userId, kind: 'attachment', title: String(body['title'] ?? 'File'), text: '' });
    },
    settings: {
      GET: ({ account }) => ok(settingsOf(account.userId)),
      PUT({ account: { userId }, body }) {
        settings.put(userId, { ...settings.get(userId), ...(body['sourceKinds'] as JsonRecord) });
        return ok(settingsOf(userId));
      },
    },
    urls({ account: { userId }, body, headers }) {
      const { href: url } = new URL(String(body['url']));
      const veskId = agentIn(headers);
      return add({
        userId,
        ...(veskId && { veskId }),
        kind: 'url',
        title: String(body['title'] ?? new URL(url).hostname),
        url,
        text: '',
      });
    },
    read({ account, values }) {
      if (values.filePath !== undefined) {
        const note = vaults.of(account.userId).find(one => Object.hasOwn(one.notes, values.filePath!));
        return note ? ok({ text: note.notes[values.filePath]!.content }) : notFound('note');
      }
      const [sourceId = '', piece] = (values.chunkId ?? values.afterChunkId ?? '').split('.');
      const source = shelf.get(sourceId);
      if (source?.userId !== account.userId) return notFound('knowledge_chunk');
      const at = Number(piece) + (values.afterChunkId === undefined ? 0 : 1);
      const isMore = source.text.length > (at + 1) * PIECE;
      const text = source.text.slice(at * PIECE, (at + 1) * PIECE);
      return ok({ text, ...(isMore && { moreAfter: `${sourceId}.${at}` }) });
    },
  });
}
