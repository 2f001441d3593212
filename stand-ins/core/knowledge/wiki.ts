/** What this Core works out of what a person told it: pages that it revises, and what belongs together. */
import { createHash } from 'node:crypto';
import { knowledgeFoundationRoutes } from '../../../core-contracts/knowledge/routes.ts';
import type { Core } from '../core.ts';
import { type Account, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

interface Version {
  version: number;
  content: string;
  createdAt: string;
  reason: string;
}
interface Page {
  pageId: string;
  userId: string;
  title: string;
  versions: Version[];
}
interface Node {
  nodeId: string;
  kind: string;
  ref: string;
  label: string;
}

const digits = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);
const nodeOf = (kind: string, ref: string, label: string): Node => ({
  nodeId: `kg_node_${digits(`${kind}:${ref}`)}`,
  kind,
  ref,
  label,
});
/** Two things belong together when they share a longer word. */
const wordsOf = (text: string) => new Set(text.toLowerCase().match(/\p{L}{5,}/gu) ?? []);

const FIRST = '# The club\n\nIt meets every Thursday.\n';
const SECOND = '# The club\n\nIt meets every second Thursday.\n\n- Bring the statutes.\n';

/** What was in a text and is no more, and what came. */
function diffOf(before: string, after: string): string {
  const [old, fresh] = [before.split('\n'), after.split('\n')];
  const gone = old.filter(line => !fresh.includes(line)).map(line => `-${line}`);
  return [...gone, ...fresh.map(line => (old.includes(line) ? ` ${line}` : `+${line}`))].join('\n');
}

export function wikiHandlers({ accounts, clock, conversations, memories, records, vaults }: Core) {
  const shelf = records.listed<Page>('wiki-pages');

  function pagesOf({ userId, madeUp }: Account): Page[] {
    const pageId = `knowledge_source_${digits(`club ${userId}`)}`;
    if (madeUp && !shelf.get(pageId)) {
      const [createdAt, reason] = [iso(clock.now()), 'New memories'];
      const versions = [FIRST, SECOND].map((content, at) => ({ version: at + 1, content, createdAt, reason }));
      shelf.put(pageId, { pageId, userId, title: 'The club', versions });
    }
    return shelf.all().filter(one => one.userId === userId);
  }
  const pageOf = (account: Account, id: string) => pagesOf(account).find(one => one.pageId === id);
  const told = ({ pageId, title, versions }: Page) => {
    const { version, createdAt, content } = versions.at(-1)!;
    return { pageId, title, version, updatedAt: createdAt, content };
  };

  function graphOf(account: Account) {
    const notes = vaults.of(account.userId).flatMap(one => Object.entries(one.notes));
    const texts = [
      ...pagesOf(account).map(one => [nodeOf('knowledge_source', one.pageId, one.title), told(one).content] as const),
      ...memories.of(account).map(one => [nodeOf('memory', one.id, one.content), one.content] as const),
      ...notes.map(([path, { content }]) => [nodeOf('note', path, path), content] as const),
      ...conversations.of(account.userId).map(one => {
        const title = one.title ?? 'Chat';
        return [nodeOf('conversation', one.conversationId, title), title] as const;
      }),
    ];
    const words = texts.map(([node, text]) => ({ node, words: wordsOf(text) }));
    return { nodes: words.map(one => one.node), words };
  }

  return serve(knowledgeFoundationRoutes, accounts.signedIn, {
    overview({ account }) {
      const { nodes } = graphOf(account);
      const of = (kind: string) => nodes.filter(one => one.kind === kind).length;
      return ok({ counts: { memories: of('memory'), notes: of('note'), pages: pagesOf(account).length } });
    },
    neighborhood({ account, values }) {
      const focus = values.focus;
      const { nodes, words } = graphOf(account);
      const center = nodes.find(one => `node:${one.nodeId}` === focus || `${one.kind}:${one.ref}` === focus);
      if (!center) return notFound('knowledge_node');
      const own = words.find(one => one.node === center)!.words;
      const near = words.filter(one => one.node !== center && [...one.words].some(word => own.has(word)));
      return ok({
        focusNodeId: center.nodeId,
        nodes: [center, ...near.map(one => one.node)].slice(0, Number(values.limit ?? 200)),
        edges: near.map(one => ({ from: center.nodeId, to: one.node.nodeId })),
      });
    },
    node({ account, values }) {
      const node = graphOf(account).nodes.find(one => one.nodeId === values.knowledgeNodeId);
      return node ? ok({ node }) : notFound('knowledge_node');
    },
    pages: ({ account }) => ok({ pages: pagesOf(account).map(told) }),
    health: ({ account }) => {
      const [page] = pagesOf(account);
      return ok({ issues: page ? [{ pageId: page.pageId, message: 'Nothing says where the club meets.' }] : [] });
    },
    page({ account, values }) {
      const page = pageOf(account, values.wikiPageId);
      return page ? ok({ page: told(page) }) : notFound('wiki_page');
    },
    versions({ account, values }) {
      const page = pageOf(account, values.wikiPageId);
      if (!page) return notFound('wiki_page');
      return ok({ versions: page.versions.toReversed().map(({ content: _, ...one }) => one) });
    },
    version({ account, values }) {
      const found = pageOf(account, values.wikiPageId)?.versions.find(
        one => one.version === Number(values.wikiVersion),
      );
      return found ? ok({ version: found }) : notFound('wiki_version');
    },
    diff({ account, values }) {
      const versions = pageOf(account, values.wikiPageId)?.versions ?? [];
      const at = (version: string | undefined, other: number) =>
        versions.find(one => one.version === Number(version)) ?? versions.at(other);
      const [from, to] = [at(values.from, -2), at(values.to, -1)];
      return from && to ? ok({ diff: diffOf(from.content, to.content) }) : notFound('wiki_version');
    },
    restore({ account, body, values }) {
      const page = pageOf(account, values.wikiPageId);
      const wanted = page?.versions.find(one => one.version === body['version']);
      if (!page || !wanted) return notFound('wiki_version');
      const version = { ...wanted, version: page.versions.length + 1, createdAt: iso(clock.now()), reason: 'Restored' };
      shelf.put(page.pageId, { ...page, versions: [...page.versions, version] });
      return ok({ page: told(shelf.get(page.pageId)!) });
    },
  });
}
