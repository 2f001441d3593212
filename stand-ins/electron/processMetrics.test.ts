import assert from 'node:assert/strict';
import test from 'node:test';
import { isStartedSandboxed } from './processMetrics.ts';

test('where the system does not tell, pages are sandboxed only in a browser that was not started without it', () => {
  const program = '/Applications/Chromium.app/Contents/MacOS/Chromium';
  for (const [commandLine, expected] of [
    [undefined, undefined],
    [[program, '--headless', '--app=data:text/html,--no-sandbox'], true],
    [[program, '--headless', '--no-sandbox'], false],
    [[program, '-No-Sandbox=1'], false],
    [['chrome.exe', '/single-process'], false],
  ] as const) {
    assert.equal(isStartedSandboxed(commandLine), expected, String(commandLine));
  }
});
