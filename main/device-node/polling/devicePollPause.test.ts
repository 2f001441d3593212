import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceNodePollPauseReasonOf, RunStartWhileHidden, runStatusIsTerminal } from './devicePollPause.ts';

test('the poll keeps still while nobody could need it', () => {
  const idle = {
    hidden: false,
    pendingCommands: false,
    vaultRecent: false,
    desktopRunInProgress: false,
    runStartedWhileHidden: false,
    signedIn: true,
  };
  const hidden = { ...idle, hidden: true };
  const cases = [
    [idle, null],
    [hidden, 'hidden'],
    [{ ...hidden, pendingCommands: true }, null],
    [{ ...hidden, vaultRecent: true }, null],
    [{ ...hidden, desktopRunInProgress: true }, null],
    [{ ...hidden, runStartedWhileHidden: true }, null],
    [{ ...idle, signedIn: false }, 'signed-out'],
    [{ ...hidden, signedIn: false }, 'hidden'],
    [{ ...hidden, pendingCommands: true, signedIn: false }, 'signed-out'],
  ] as const;
  for (const [facts, reason] of cases) assert.equal(deviceNodePollPauseReasonOf(facts), reason, JSON.stringify(facts));
});

test('a run is over by any of its last words', () => {
  for (const status of [' Timed_Out ', 'canceled', 'succeeded'])
    assert.ok(runStatusIsTerminal(status), JSON.stringify(status));
  for (const status of ['running', 1, null, '']) assert.ok(!runStatusIsTerminal(status), JSON.stringify(status));
});

test('a run that was started in the hidden window keeps the poll going until it ends', () => {
  type Step = (latch: RunStartWhileHidden) => void;
  const start: Step = latch => latch.noteStart(true);
  const failed: Step = latch => latch.noteFailedStart();
  const id =
    (runId: unknown): Step =>
    latch =>
      latch.noteRunId(runId);
  const over =
    (runId: string, status = 'succeeded'): Step =>
    latch =>
      latch.noteRunStatus(runId, status);
  const core =
    (inProgress: boolean): Step =>
    latch =>
      latch.noteCoreClaim(inProgress);
  const cases: [string, Step[], boolean][] = [
    ['a visible start', [latch => latch.noteStart(false)], false],
    ['a hidden start', [start], true],
    ['its end', [start, id('a'), over('a')], false],
    ['its progress', [start, id('a'), over('a', 'running')], true],
    ['the end of another run', [start, over('b')], true],
    ['one of two ends', [start, id('a'), id('b'), over('a')], true],
    ['both end', [start, id('a'), id('b'), over('a'), over('b')], false],
    ['an id known from the start', [latch => latch.noteStart(true, 'a'), over('a')], false],
    ['Core has not heard of it yet', [start, core(false), core(false)], true],
    ['Core saw it', [start, core(false), core(true)], true],
    ['Core saw it end', [start, core(false), core(true), core(false)], false],
    ['another start after Core saw one', [start, core(true), start, core(false)], true],
    ['the start fails', [start, failed], false],
    ['a second start fails while the first one runs', [start, id('a'), start, failed], true],
    ['a second start fails before the first is answered', [start, start, failed], true],
    ['the first run ends before the second start is answered', [start, id('a'), start, over('a')], true],
    ['a stop', [start, id('a'), latch => latch.close()], false],
    ['an answer after the stop', [start, latch => latch.close(), id('a')], false],
    ['an answer without an id', [start, id(undefined), id('')], true],
  ];
  for (const [name, steps, active] of cases) {
    const latch = new RunStartWhileHidden();
    for (const step of steps) step(latch);
    assert.equal(latch.active(), active, name);
  }
});
