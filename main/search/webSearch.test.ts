import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RateLimitCircuit } from '../../core-adapter/core-access/rateLimitCircuit.ts';
import { recordingLog } from '../../shared/log.ts';
import { countWork } from '../../shared/testing/countWork.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { decodeHtmlEntities } from './foreignMarkup.ts';
import { createImageSearch, normalizeImageUrl } from './imageSearch.ts';
import { outsideAddresses } from './outsideAddresses.ts';
import {
  createWebSearch,
  normalizeDuckDuckGoResultUrl,
  parseDuckDuckGoHtmlResults,
  type SearchOptions,
} from './webSearch.ts';

const SITE = 'https://duck.test';

/** Both searches over services that give these answers, by what their address holds; an error is a lost line. */
function searches(answers: Record<string, unknown>) {
  const asked: string[] = [];
  const log = recordingLog();
  const answer = async (url: string) => {
    const name = Object.keys(answers).find(part => url.includes(part)) ?? 'nothing';
    asked.push(name);
    const data = answers[name];
    if (data instanceof Error) throw data;
    return {
      ok: data !== undefined,
      status: data === undefined ? 404 : 200,
      data,
      text: String(data),
      contentType: null,
    };
  };
  const addresses = { instantAnswer: SITE, webPages: SITE, site: SITE, openImages: SITE };
  const options: SearchOptions = { fetchJson: answer, fetchText: answer, addresses, log };
  return { asked, log, ...createWebSearch(options), ...createImageSearch(options) };
}

test('both searches find what the services have', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { search: addresses } = outsideAddresses({ VESKBRELL_SEARCH_BASE_URL: core.gatewayUrl });
  const log = recordingLog();
  const requests = createHubRequests({ log, circuit: new RateLimitCircuit(log.warn) });
  const { handleWebSearch } = createWebSearch({ ...requests, addresses, log });
  const { handleWebImageSearch } = createImageSearch({ ...requests, addresses });

  const web = await handleWebSearch('  red & <blue>  ');
  const page = (at: number) => `https://example.com/red%20%26%20%3Cblue%3E/${at}`;
  assert.equal(web.query, 'red & <blue>');
  assert.deepEqual(
    web.results?.map(({ title, url }) => [title, url]),
    [
      ['red & <blue>', page(0)],
      ['red & <blue>', page(1)],
      ['red & <blue>, page 2', page(2)],
      ['red & <blue>, page 3', page(3)],
      ['red & <blue>, page 4', page(4)],
    ],
  );
  const images = await handleWebImageSearch('cats');
  assert.deepEqual([images.success, images.count], [true, 11]);
  assert.deepEqual(images.results?.[0], {
    title: 'cats, picture 1',
    imageUrl: 'https://example.com/cats/1.png',
    thumbnailUrl: 'https://example.com/cats/1.png',
    sourceUrl: 'https://example.com/cats/1',
    width: 640,
    height: 480,
    provider: 'openverse',
  });
  assert.deepEqual(await handleWebImageSearch('nothing'), {
    success: false,
    query: 'nothing',
    results: [],
    count: 0,
    error: 'No image results found.',
  });
});

const topic = (at: number) => ({ Text: `Name ${at} - About ${at}`, FirstURL: `https://a.test/${at}` });

test('an answer with enough in it is not asked further, and no foreign address but one of the web is offered', async () => {
  const RelatedTopics = [
    { Topics: [topic(1), { Topics: [topic(2)] }] },
    ...Array.from({ length: 8 }, (_, at) => topic(at + 3)),
  ];
  const rich = searches({
    'format=json': { Heading: '', AbstractText: 'All.', AbstractURL: 'javascript:x', RelatedTopics },
  });
  const { results = [] } = await rich.handleWebSearch('q');
  assert.deepEqual(rich.asked, ['format=json']);
  assert.deepEqual(results[0], { title: 'q', snippet: 'All.' });
  assert.deepEqual(results[2], { title: 'Name 2', url: 'https://a.test/2', snippet: 'Name 2 - About 2' });
  assert.equal(results.length, 8);

  const link = (url: string, title: string) =>
    `<A class="result__a" rel="x" href="${url}"><b>${title}</b></A> <td class="result-snippet">On ${title}</td>`;
  const page = [link('https://a.test/1', 'same'), link('file:///etc', 'file'), link('https://a.test/9', 'new')].join(
    '',
  );
  const poor = searches({ 'format=json': { RelatedTopics: [topic(1)] }, '/html/': page });
  assert.deepEqual((await poor.handleWebSearch('q')).results?.slice(1), [
    { title: 'file', snippet: 'On file' },
    { title: 'new', url: 'https://a.test/9', snippet: 'On new' },
  ]);
});

test('a search that fails says so, and one lost service takes nothing from the other', async () => {
  const lost = new Error('no line');
  const nothing = searches({});
  assert.equal((await nothing.handleWebSearch(' ')).error, 'Search query is empty.');
  assert.equal((await nothing.handleWebImageSearch(null)).error, 'Image search query is empty.');
  assert.deepEqual(nothing.asked, []);
  assert.equal((await nothing.handleWebSearch('q')).error, 'Search service did not return results.');
  assert.deepEqual(await searches({ 'format=json': lost }).handleWebSearch('q'), {
    success: false,
    query: 'q',
    error: 'no line',
  });
  const half = searches({ 'format=json': { RelatedTopics: [topic(1)] }, '/html/': lost });
  assert.equal((await half.handleWebSearch('q')).count, 1);
  assert.deepEqual(half.log.lines, ['warn: DuckDuckGo HTML fallback failed: no line']);

  const images = (count: number) => Array.from({ length: count }, (_, at) => ({ url: `https://i.test/${at}.png` }));
  const enough = searches({ '/v1/images/': { results: images(6) } });
  assert.equal((await enough.handleWebImageSearch('q')).count, 6);
  assert.deepEqual(enough.asked, ['/v1/images/']);
  const both = searches({
    '/v1/images/': { results: images(5) },
    'iax=images': `<script>vqd='4-1'</script>`,
    'vqd=4-1': {
      results: [{ image: 'HTTPS://I.test/0.PNG' }, { image: 'ftp://i.test/x' }, { image: 'https://i.test/x' }],
    },
  });
  assert.equal((await both.handleWebImageSearch('q')).count, 6);
  const limited = searches({ '/v1/images/': { detail: 'limit' }, 'iax=images': lost });
  assert.equal((await limited.handleWebImageSearch('q')).error, 'limit');
});

const links: [string, string | undefined][] = [
  ['//duck.test/l/?uddg=https%3A%2F%2Fa.test%2F%3Fq%3Da%2526b&amp;rut=1', 'https://a.test/?q=a%26b'],
  ['/l/?uddg=https%253A%252F%252Fa.test%252F', 'https://a.test/'],
  ['/l/?uddg=https%3A%2F%2Fa.test%2F100%25', 'https://a.test/100%'],
  ['/about', 'https://duck.test/about'],
  ['http://[', 'http://['],
];
for (const [href, address] of links) {
  test(`a link of the results page leads to ${address}`, () => {
    assert.equal(normalizeDuckDuckGoResultUrl(href, SITE), address);
  });
}

test('text and addresses come out of foreign markup as they were meant', () => {
  assert.equal(
    decodeHtmlEntities('&amp;lt;b&amp;gt; &#65;&#x41;&#X41; &#128512; &#99999999; &apos;'),
    "<b> AAA 😀 &#99999999; '",
  );
  assert.equal(parseDuckDuckGoHtmlResults('<a class="result__a" href="/x">never closed', SITE).length, 0);
  const untitled = '<a class="result__a" href="/x"></a><a class="result__snippet">W<b>or</b>ds<br>1&nbsp;&lt; 2</a>';
  assert.equal(parseDuckDuckGoHtmlResults(untitled, SITE)[0]?.title, 'Words 1 < 2');
  const images = [' HTTPS://A.test/B.png ', 'https://localhost/a.png', 'ftp://a.test/b', 'https://'].map(
    normalizeImageUrl,
  );
  assert.deepEqual(images, ['https://a.test/B.png', null, null, null]);
});

test('a page made to be read slowly is read at once', () => {
  const worked = countWork();
  for (const part of ['<a ', '<a class="result__a" href="x">', '<a class="result__a" ', '<']) {
    parseDuckDuckGoHtmlResults(part.repeat(50_000), SITE);
  }
  assert.ok(worked() < 2000);
});
