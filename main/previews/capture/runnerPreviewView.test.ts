import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import type { LocalRunnerPreviewState } from '../../../window-contract/requests/runner/runnerRuns.ts';
import type { PageDownload } from '../../shared/platform/partition.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import type { PageRules } from '../../shared/views/watchedPage.ts';
import { createRunnerPreviewView, isAllowedLocalPreviewRequest } from './runnerPreviewView.ts';

test('a preview reaches its own port and nothing else of this computer', () => {
  const cases: [string, boolean][] = [
    ['http://127.0.0.1:4000/a', true],
    ['ws://localhost:4000', true],
    ['http://[::1]:4000', true],
    ['data:text/plain,a', true],
    ['https://127.0.0.1:4000', false],
    ['http://127.0.0.1:4001', false],
    ['http://me:secret@127.0.0.1:4000', false],
    ['http://example.com:4000', false],
    ['file:///etc/hosts', false],
  ];
  for (const [address, expected] of cases)
    assert.equal(isAllowedLocalPreviewRequest(address, 4_000), expected, address);
  assert.ok(isAllowedLocalPreviewRequest('http://localhost/', 80));
});

function setUp() {
  const told: LocalRunnerPreviewState[] = [];
  const pages: { rules: PageRules; isLive: boolean }[] = [];
  const held = {
    row: null as UntrustedPartition | null,
    isSaved: null as ((download: PageDownload) => boolean) | null,
    wipes: 0,
    wiping: Promise.resolve(),
    openWhenWiped: 0,
  };
  function openView(rules: PageRules) {
    const one = { rules, isLive: true };
    pages.push(one);
    const page = {
      id: pages.length,
      on() {},
      loadURL: async () => {},
      navigationHistory: { canGoBack: () => false, canGoForward: () => false },
    };
    const close = async () => {
      await null;
      one.isLive = false;
    };
    return { view: {} as never, page: { page, isLive: () => one.isLive, close } as never };
  }
  const view = createRunnerPreviewView({
    openPartition(row) {
      held.row = row;
      const wipe = async (closed?: Promise<unknown>) => {
        const before = [...pages];
        await closed;
        held.openWhenWiped += before.filter(one => one.isLive).length;
        held.wipes++;
        await held.wiping;
      };
      return { ready: async () => {}, wipe, openView, decideDownloads: decide => void (held.isSaved = decide) };
    },
    offer: () => () => {},
    emit: state => void told.push(state),
    leave() {},
    decodePng: () => null,
    log: recordingLog(),
  });
  const open = (previewId: string, port: number) =>
    view.open({ previewId, port, url: `http://127.0.0.1:${port}/`, mode: 'loopback' });
  const admits = (port: number) => held.row?.admits({ url: `http://127.0.0.1:${port}/` } as never);
  return { view, told, pages, held, open, admits };
}

test('what one preview left is gone before the next one opens, and closing never takes that away', async () => {
  const { view, told, pages, held, open, admits } = setUp();
  await open('first', 4_000);
  pages[0]?.rules.onLoaded?.();
  assert.deepEqual([view.state().status, admits(4_000), admits(4_001)], ['open', true, false]);

  const wiped = Promise.withResolvers<void>();
  held.wiping = wiped.promise;
  const closed = view.close();
  assert.equal(admits(4_000), false);
  await open('second', 4_001);
  wiped.resolve();
  await closed;
  assert.deepEqual([view.state().previewId, view.state().status, admits(4_001)], ['second', 'loading', true]);
  assert.equal(pages[0]?.isLive, false);
  assert.ok(held.wipes >= 2);
  assert.equal(held.openWhenWiped, 0);

  view.closeIfShowing('first');
  assert.equal(view.state().previewId, 'second');
  view.closeIfShowing('second');
  await new Promise(setImmediate);
  assert.deepEqual([told.at(-1)?.status, told.at(-1)?.code], ['closed', 'local_preview_stopped']);
});

test('the page leads only where the preview is, and a lost one is told', async () => {
  const { told, pages, open } = setUp();
  await open('one', 4_000);
  const { rules } = pages[0]!;
  const leads = (address: string) => rules.mayNavigate?.(address, true);
  assert.deepEqual(['http://localhost:4000/a', 'http://localhost:4001', 'https://example.com'].map(leads), [
    true,
    false,
    false,
  ]);
  rules.onKey?.({ type: 'keyDown', key: 'Escape' } as Electron.Input);
  assert.equal(told.at(-1)?.escape, true);
  rules.onGone?.('crashed');
  assert.equal(told.at(-1)?.code, 'local_preview_crashed');
});

test('what is no page is never saved: it is said, and where it lies the person’s own browser can get it', async () => {
  const { view, told, pages, held, open } = setUp();
  const leadsTo = (address: string, pageId = pages.length) =>
    held.isSaved?.({ address, pageId, name: 'a.pdf', bytes: 3 });
  const now = () => [told.at(-1)?.status, told.at(-1)?.code, view.fileOf('one')];
  await open('one', 4_000);
  assert.equal(leadsTo('http://localhost:4000/a.pdf', 99), false, 'another page, such as one that is closing');
  assert.deepEqual(now(), ['loading', null, null]);
  assert.equal(leadsTo('http://localhost:4000/a.pdf'), false);
  assert.deepEqual(now(), ['error', 'local_preview_file', 'http://localhost:4000/a.pdf']);

  await open('one', 4_000);
  assert.equal(view.fileOf('one'), null);
  pages.at(-1)?.rules.onLoaded?.();
  leadsTo('blob:http://localhost:4000/1');
  assert.deepEqual(now(), ['open', 'local_preview_file', null], 'the page stays');
  pages.at(-1)?.rules.onLoaded?.();
  assert.deepEqual(now(), ['open', null, null]);
});
