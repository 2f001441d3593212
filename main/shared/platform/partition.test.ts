import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { setUpMainPartition } from '../../shell/mainPartition.ts';
import { rendererUrlTrust } from '../../shell/rendererAddress.ts';
import { type OwnedSession, partitionOf } from './partition.ts';

type Requests = OwnedSession['webRequest'];
type Listener<K extends 'onBeforeRequest'> = Parameters<Requests[K]>[0];

/** A session that keeps one listener for each matter, as the platform does. */
function session() {
  const handlers = new Map<string, (request: Request) => Response | Promise<Response>>();
  const kept: {
    before?: Listener<'onBeforeRequest'>;
    headers?: (details: Partial<Electron.OnHeadersReceivedListenerDetails>, answer: unknown) => void;
    check?: Parameters<OwnedSession['setPermissionCheckHandler']>[0];
    request?: Parameters<OwnedSession['setPermissionRequestHandler']>[0];
    device?: () => boolean;
    screen?: (request: object, answer: (streams: unknown) => void) => void;
  } = {};
  const fake = Object.assign(new EventEmitter(), {
    webRequest: {
      onBeforeRequest: (listener: Listener<'onBeforeRequest'>) => void (kept.before = listener),
      onHeadersReceived: ({ types }: Electron.WebRequestFilter, listener: NonNullable<typeof kept.headers>) => {
        kept.headers = (details, answer) => {
          if (types?.includes(details.resourceType as 'mainFrame')) listener(details, answer);
        };
      },
    },
    protocol: {
      handle: (scheme: string, handler: never) => void handlers.set(scheme, handler),
      unhandle: (scheme: string) => void handlers.delete(scheme),
    },
    setPermissionCheckHandler: (handler: NonNullable<typeof kept.check>) => void (kept.check = handler),
    setPermissionRequestHandler: (handler: NonNullable<typeof kept.request>) => void (kept.request = handler),
    setDevicePermissionHandler: (handler: () => boolean) => void (kept.device = handler),
    setDisplayMediaRequestHandler: (handler: NonNullable<typeof kept.screen>) => void (kept.screen = handler),
  });
  const isCancelled = (url: string) => {
    let cancelled = false;
    const listener = kept.before as ((details: unknown, answer: (it: { cancel?: boolean }) => void) => void) | null;
    listener?.({ url }, answer => (cancelled = answer.cancel === true));
    return cancelled;
  };
  const headersOf = (details: Partial<Electron.OnHeadersReceivedListenerDetails>) => {
    let headers: unknown = details.responseHeaders;
    kept.headers?.(details, (answer: { responseHeaders?: unknown }) => (headers = answer.responseHeaders));
    return headers;
  };
  return { fake: fake as unknown as OwnedSession, emitter: fake, kept, handlers, isCancelled, headersOf };
}

test('several customers share one session', async () => {
  const { fake, kept, handlers, isCancelled } = session();
  const partition = partitionOf(fake);
  assert.equal(partitionOf(fake), partition);
  const stopFirst = partition.blockRequests(({ url }) => url.endsWith('.mp4'));
  const stopSecond = partition.blockRequests(({ url }) => {
    if (url === 'broken') throw new Error('no state');
    return url.endsWith('.mp3');
  });
  assert.deepEqual(['a.mp4', 'a.mp3', 'a.js', 'broken'].map(isCancelled), [true, true, false, true]);
  stopFirst();
  assert.deepEqual(['a.mp4', 'a.mp3'].map(isCancelled), [false, true]);
  stopSecond();
  stopSecond();
  assert.equal(kept.before, null);

  const stopOld = partition.serve('vesk-ui-libs', () => new Response('old'));
  const stopNew = partition.serve('vesk-ui-libs', () => new Response('new'));
  stopOld();
  const answer = await handlers.get('vesk-ui-libs')?.(new Request('vesk-ui-libs://core/a.js'));
  assert.equal(await answer?.text(), 'new');
  stopNew();
  assert.equal(handlers.size, 0);
});

test('the main window gets its policy and only the permissions of its own page', async () => {
  const { fake, emitter, kept, handlers, headersOf } = session();
  const page = { getURL: () => 'app://renderer/index.html' };
  const log = recordingLog();
  const partition = partitionOf(fake);
  setUpMainPartition(partition, {
    pages: async name => new TextEncoder().encode(name),
    localSandboxes: () => new Response(),
    isPackaged: true,
    devOrigin: null,
    mainPage: () => page,
    isTrustedRendererUrl: rendererUrlTrust(null),
    mediaGate: () => null,
    log,
  });
  const served = await handlers.get('app')?.(new Request('app://renderer/index.html'));
  const policy = served?.headers.get('Content-Security-Policy');
  assert.match(policy ?? '', /^default-src 'self'; script-src 'self' vesk-ui-libs:;/);
  const responseHeaders = { 'content-security-policy': ['default-src *'], 'X-A': ['1'] };
  assert.deepEqual(headersOf({ resourceType: 'mainFrame', responseHeaders }), {
    'X-A': ['1'],
    'Content-Security-Policy': [policy],
  });
  assert.equal(headersOf({ resourceType: 'subFrame', responseHeaders }), responseHeaders);

  const other = { getURL: () => 'app://renderer/index.html' };
  const cases: [typeof page | null, string, string, boolean, boolean][] = [
    [page, 'notifications', 'app://renderer/', true, true],
    [page, 'clipboard-sanitized-write', '', true, true],
    [page, 'clipboard-sanitized-write', '', false, false],
    [page, 'notifications', 'https://evil.test/', true, false],
    [page, 'media', 'app://renderer/', true, false],
    [page, 'geolocation', 'app://renderer/', true, false],
    [other, 'notifications', 'app://renderer/', true, false],
    [null, 'notifications', 'app://renderer/', true, false],
  ];
  for (const [who, permission, address, isMainFrame, allowed] of cases) {
    const details = { isMainFrame, requestingUrl: address };
    assert.equal(
      kept.check?.(who as never, permission as never, address, details as never),
      allowed,
      `${permission} ${address}`,
    );
    const answer = await new Promise(resolve =>
      kept.request?.(who as never, permission as never, resolve, details as never),
    );
    assert.equal(answer, allowed);
  }
  assert.deepEqual(log.lines.slice(0, 2), [
    'info: Permission request notifications from app://renderer/ => allow',
    'info: Permission request clipboard-sanitized-write from unknown => allow',
  ]);

  const isKept = (address: string, pageId = 1, state = 'completed') => {
    let kept = true;
    const item = Object.assign(new EventEmitter(), {
      getURL: () => address,
      getFilename: () => 'a.csv',
      getTotalBytes: () => 0,
      setSaveDialogOptions: ({ title }: { title: string }) => assert.equal(title, 'a.csv'),
    });
    emitter.emit('will-download', { preventDefault: () => (kept = false) }, item, { id: pageId });
    item.emit('done', {}, state);
    return kept;
  };
  const downloads = ['blob:app://renderer/1', 'blob:null/1', 'blob:https://evil.test/1', 'app://renderer/index.html'];
  assert.deepEqual(
    downloads.map(address => isKept(address)),
    [true, false, false, false],
  );

  assert.equal(kept.device?.(), false);
  assert.equal(await new Promise(resolve => kept.screen?.({}, resolve)), null);

  const file = 'https://files.test/a.csv';
  partition.passDownloadOnce(7, file);
  const takeBack = partition.passDownloadOnce(8, file);
  takeBack();
  assert.deepEqual(
    [isKept(file, 8), isKept(file, 7), isKept(file, 7)],
    [false, true, false],
    'only the page that was meant, and only once',
  );
  const failed: string[] = [];
  for (const state of ['cancelled', 'interrupted']) {
    partition.passDownloadOnce(7, file, () => failed.push(state));
    isKept(file, 7, state);
  }
  assert.deepEqual(failed, ['interrupted']);
});
