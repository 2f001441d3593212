import { searchRoutes } from '../../../core-contracts/hub/searchRoutes.ts';
import { anyone, Reply, serve } from '../server/handlers.ts';

const escaped = (text: string) => text.replace(/[&<>"]/g, one => `&#${one.charCodeAt(0)};`);
const html = (body: string) => new Reply(200, `<!doctype html>${body}`, { 'content-type': 'text/html; charset=utf-8' });
const page = (q: string, at: number) => `https://example.com/${encodeURIComponent(q)}/${at}`;
const image = (q: string, at: number) => ({
  title: `${q}, picture ${at}`,
  url: `${page(q, at)}.png`,
  width: 640,
  height: 480,
});

/** The public search services. They find something for every word, except for "nothing". */
export function searchHandlers() {
  const found = (q: string, count: number) => (q === 'nothing' ? [] : Array.from({ length: count }, (_, at) => at + 1));
  return serve(searchRoutes, anyone, {
    instantAnswer: ({ values: { q } }) =>
      new Reply(200, {
        Heading: q,
        AbstractText: q === 'nothing' ? '' : `What the local search knows of ${q}.`,
        AbstractURL: page(q, 0),
        RelatedTopics: found(q, 1).map(at => ({ Text: `${q} - A related topic`, FirstURL: page(q, at) })),
      }),
    webPage: ({ values: { q } }) =>
      html(
        found(q, 4)
          .map(at => {
            const link = `//duckduckgo.com/l/?uddg=${encodeURIComponent(page(q, at))}`;
            const title = `${escaped(q)}, page ${at}`;
            return `<a class="result__a" href="${link}">${title}</a> <a class="result__snippet">About <b>${escaped(q)}</b></a>`;
          })
          .join('\n'),
      ),
    openImages: ({ values: { q } }) =>
      new Reply(200, {
        results: found(q, 3).map(at => ({ ...image(q, at), thumbnail: null, foreign_landing_url: page(q, at) })),
      }),
    imagePage: () => html('<script>vqd="4-123"; var link = "/i.js?vqd=4-123&o=json"</script>'),
    imageList: ({ values: { q } }) =>
      new Reply(200, {
        results: found(q, 8).map(at => {
          const { url, ...rest } = image(q, at + 3);
          return { ...rest, image: url, thumbnail: url, url: page(q, at) };
        }),
      }),
  });
}
