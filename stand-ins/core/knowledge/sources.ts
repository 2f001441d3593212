/** What a person gave this Core to read. */
import { knowledgeRoutes } from '../../../core-contracts/knowledge/routes.ts';
import type { Core } from '../core.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

interface Source {
  sourceId: string;
  userId: string;
  kind: 'text' | 'file' | 'url' | 'attachment';
  title: string;
  url?: string;
  text: string;
}
/** So many characters are one piece. */
const PIECE = 2_000;

export function sourceHandlers({ accounts, records }: Core) {
  const shelf = records.listed<Source>('knowledge-sources');
  const told = ({ text, userId: _, ...source }: Source) => ({
    ...{ ...source, state: 'ready' },
    ...(text !== '' && { chunkId: `${source.sourceId}.0` }),
  });
  function add(of: Omit<Source, 'sourceId'>) {
    const source = { sourceId: hex('knowledge_source'), ...of };
    shelf.put(source.sourceId, source);
    return ok({ source: told(source) });
  }
  return serve(knowledgeRoutes, accounts.signedIn, {
    sources: {
      GET: ({ account }) => {
        const own = shelf.all().filter(one => one.userId === account.userId);
        return ok({ sources: own.reverse().map(told) });
      },
      POST({ account: { userId }, body }) {
        const { title, content, fileName, contentBase64 } = body as Record<string, string | undefined>;
        if (contentBase64 === undefined) return add({ userId, kind: 'text', title: title ?? 'Text', text: content! });
        const bytes = Buffer.from(contentBase64, 'base64');
        // It reads plain text, and of other files the name.
        const text = bytes.includes(0) ? '' : bytes.toString();
        return add({ userId, kind: 'file', title: title ?? fileName!, text });
      },
    },
    urls({ account: { userId }, body }) {
      const url = String(body['url']);
      return add({ userId, kind: 'url', title: String(body['title'] ?? new URL(url).hostname), url, text: '' });
    },
    read({ account, values }) {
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
