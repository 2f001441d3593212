import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { hideWindow } from './hideWindow.ts';
import { navigationVerdict } from './navigationGuard.ts';
import { createPageRecovery } from './pageRecovery.ts';
import { rendererUrlTrust } from './rendererAddress.ts';

function lossy(answer: 'restart' | 'quit' | Error) {
  const clock = new TestClock();
  const log = recordingLog();
  const seen: string[] = [];
  const note = (what: string) => () => void seen.push(what);
  const recovery = createPageRecovery({
    reload: note('reload'),
    endPage: note('end page'),
    async ask() {
      seen.push('ask');
      if (answer instanceof Error) throw answer;
      return answer;
    },
    restart: note('restart'),
    quit: note('quit'),
    log,
    clock,
  });
  return { clock, log, seen, recovery };
}

test('a lost page is loaded anew once, then the person decides', async () => {
  for (const answer of ['restart', 'quit', new Error('no display')] as const) {
    const { log, seen, recovery } = lossy(answer);
    recovery.gone('crashed');
    assert.deepEqual(seen, ['reload']);
    recovery.gone('oom');
    recovery.gone('oom');
    await settle();
    assert.deepEqual(seen, ['reload', 'ask', answer === 'restart' ? 'restart' : 'quit']);
    assert.equal(log.lines[0], "warn: The window's page was lost (crashed).");
  }
});

test('a page that hangs is ended unless it answers again', async () => {
  const { clock, seen, recovery } = lossy('quit');
  recovery.hangs();
  await clock.advance(9999);
  recovery.answers();
  await clock.advance(60_000);
  assert.deepEqual(seen, []);
  recovery.hangs();
  await clock.advance(10_000);
  assert.deepEqual(seen, ['end page']);
});

test('a window in full screen leaves that before it hides', () => {
  const seen: string[] = [];
  let left = () => {};
  const window = (isFull: boolean) => ({
    isFullScreen: () => isFull,
    setFullScreen: (wanted: boolean) => void seen.push(`full screen ${wanted}`),
    hide: () => void seen.push('hide'),
    once: (_event: string, listener: () => void) => (left = listener),
  });
  hideWindow(window(false));
  hideWindow(window(true));
  assert.deepEqual(seen, ['hide', 'full screen false']);
  left();
  assert.equal(seen.at(-1), 'hide');
});

test('links lead to where the person likes them, to a mail, or nowhere', () => {
  const isTrusted = rendererUrlTrust(null);
  const cases: [string, string][] = [
    ['app://renderer/index.html', 'stay inside'],
    ['https://example.test/a?b', 'as preferred'],
    ['http://example.test/', 'as preferred'],
    ['https://lena:secret@example.test/', 'refuse'],
    [`https://example.test/?${'a'.repeat(3_000)}`, 'open outside'],
    ['mailto:lena@example.test', 'open outside'],
    ['file:///etc/passwd', 'refuse'],
    ['javascript:alert(1)', 'refuse'],
    ['data:text/html,x', 'refuse'],
    ['ssh://host', 'refuse'],
    ['', 'refuse'],
  ];
  for (const [url, verdict] of cases) assert.equal(navigationVerdict(url, isTrusted), verdict, url);
});
