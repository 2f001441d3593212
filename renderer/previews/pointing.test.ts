import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { SurfacePopoverShowInput } from '../../window-contract/requests/views/surfacePopover.ts';
import { type Chat, EMPTY_CHAT, runningIn } from '../chat/state/chatState.ts';
import { type LiveRun, newLiveRun } from '../chat/state/liveRun.ts';
import { createStore } from '../state/createStore.ts';
import { wordsIn } from '../words/useWords.ts';
import { createPointing, POINTING_OWNER } from './pointing.ts';
import { pointingWords } from './pointingWords.ts';

const page = { chat: 'c', artifactId: 'a', artifactVersionId: 'v1', title: 'Page', files: [] };
const rect = { x: 0.1, y: 0.1, width: 0.5, height: 0.1 };
const selection = {
  kind: 'element' as const,
  selector: 'h1',
  text: 'Hello',
  rect,
  viewport: { width: 500, height: 500, scrollX: 0, scrollY: 0 },
};

function setUp() {
  const chats = createStore<{ chat: Chat }>({ chat: EMPTY_CHAT });
  const lies = { at: { x: 0, y: 0, width: 500, height: 500 } as SurfacePopoverShowInput['container'] | null };
  const done: string[] = [];
  const sent: unknown[] = [];
  let popover: SurfacePopoverShowInput | null = null;
  const clock = new TestClock();
  let answer: Partial<Chat> = {};
  let isOnItsWay = false;
  let isStopped = false;
  const pointing = createPointing({
    preview: {
      select: ({ enabled }) => void done.push(enabled ? 'select' : 'look'),
      clearSelection() {},
      editing() {},
      edit: command =>
        void done.push(
          [command.type, 'html' in command && command.html, 'status' in command && command.status]
            .filter(Boolean)
            .join(' '),
        ),
    },
    popover: { show: input => void (popover = input), hide: () => void (popover = null) },
    placeOf: () => lies.at,
    chats: { of: () => chats.get().chat, subscribe: chats.subscribe },
    isReady: () => !isOnItsWay && runningIn(chats.get().chat) === null,
    async send(...message) {
      sent.push(message);
      isOnItsWay = !isStopped && !answer.problem;
      chats.set(({ chat }) => ({ chat: { ...chat, ...answer } }));
    },
    stop() {},
    words: () => ({ ...wordsIn(pointingWords, 'en'), isChinese: false }),
    clock,
  });
  const run = (status: string, events: readonly object[] = []) => {
    isOnItsWay = false;
    const held: LiveRun = newLiveRun('r');
    const told = { runId: 'r', status, pending: status === 'executing' } as unknown as LiveRun['run'];
    const all = events.reduce<LiveRun['events']>((list, event) => list.with(event as AssistantRunEvent), held.events);
    chats.set(({ chat }) => ({ chat: { ...chat, runs: new Map([['r', { ...held, run: told, events: all }]]) } }));
  };
  return {
    pointing,
    done,
    sent,
    run,
    clock,
    lies,
    refuse: (problem: Chat['problem']) => void (answer = { problem }),
    stopEarly: () => void (isStopped = true),
    value: () => popover?.content.value,
    shown: () => popover && [popover.content.mode, popover.content.error ?? popover.content.statusText ?? ''],
    async ask(text: string) {
      pointing.start(page);
      pointing.hear({ type: 'selection', selection });
      pointing.act({ ownerId: POINTING_OWNER, type: 'submit', text });
      await new Promise(setImmediate);
    },
  };
}

const fragment = (seq: number, offset: number, htmlDelta: string, more: object = {}) => ({
  type: 'run_progress_step',
  payload: {
    stepId: 'artifact.edit.fragment',
    phase: 'surface_edit',
    status: 'in_progress',
    seq,
    offset,
    htmlDelta,
    final: false,
    ...more,
  },
});

test('what is pointed at goes along with the words, and the page shows what becomes of it', async () => {
  const { pointing, done, sent, run, clock, shown, ask } = setUp();
  await ask('Shorter');
  assert.deepEqual(sent, [
    ['c', 'Shorter', { surfaceSelection: selection, artifactReference: { artifactId: 'a', artifactVersionId: 'v1' } }],
  ]);
  assert.deepEqual(shown(), ['status', 'Changing it…']);
  run('executing', [fragment(1, 0, '<h1>')]);
  run('executing', [fragment(1, 0, '<h1>'), fragment(2, 4, 'Hi')]);
  await clock.advance(100);
  const whole = fragment(3, 6, '', { status: 'completed', final: true, htmlSoFar: '<h1>Hi</h1>' });
  run('succeeded', [fragment(1, 0, '<h1>'), fragment(2, 4, 'Hi'), whole]);
  assert.deepEqual(done.slice(1), [
    ...['look', 'edit.begin', 'edit.preview <h1>Hi', 'edit.preview <h1>Hi</h1>', 'edit.end success', 'look'],
  ]);
  assert.deepEqual([pointing.get().phase, pointing.get().runId, shown()], ['off', 'r', null]);
});

test('what comes to nothing is undone, and the words are not lost', async () => {
  const failed = setUp();
  await failed.ask('Shorter');
  failed.run('failed');
  assert.deepEqual(failed.done.slice(-3), ['edit.rollback', 'edit.end failed', 'select']);
  assert.deepEqual(failed.shown(), ['failed', 'It could not be changed. The page is as it was.']);

  const unsent = setUp();
  unsent.refuse({ errorCode: 'core_unreachable' });
  await unsent.ask('Shorter');
  assert.deepEqual(unsent.done.slice(-3), ['edit.rollback', 'edit.end failed', 'select']);
  assert.equal(unsent.shown()?.[0], 'failed');

  const stopped = setUp();
  stopped.stopEarly();
  await stopped.ask('Shorter');
  assert.deepEqual(stopped.done.slice(-3), ['edit.rollback', 'edit.end failed', 'select']);
  assert.deepEqual([stopped.pointing.get().phase, stopped.shown()], ['pointing', null]);

  const busy = setUp();
  busy.run('executing');
  await busy.ask('Shorter');
  assert.deepEqual([busy.sent, busy.shown()?.[0]], [[], 'failed']);
});

test('words that were not sent are there again when their page is', () => {
  const { pointing, value } = setUp();
  const choose = (artifactId: string) => {
    pointing.start({ ...page, artifactId });
    pointing.hear({ type: 'selection', selection });
  };
  choose('a');
  pointing.act({ ownerId: POINTING_OWNER, type: 'input', text: 'Shorter, and' });
  pointing.end();
  choose('a');
  assert.equal(value(), 'Shorter, and');
  pointing.act({ ownerId: POINTING_OWNER, type: 'cancel' });
  assert.equal(pointing.get().phase, 'off');
  choose('a');
  assert.equal(value(), '');
  pointing.act({ ownerId: POINTING_OWNER, type: 'input', text: 'Longer' });
  choose('b');
  assert.equal(value(), '');
});

test('who leaves while it changes finds the page as it was', async () => {
  const { pointing, done, run, ask } = setUp();
  await ask('Shorter');
  run('executing');
  pointing.end();
  run('failed');
  assert.deepEqual(done.slice(-3), ['edit.rollback', 'edit.end failed', 'look']);
});

test('a page alone opens nothing and sends nothing', () => {
  const { pointing, sent, shown, lies } = setUp();
  pointing.hear({ type: 'selection', selection });
  assert.equal(shown(), null);
  pointing.start(page);
  pointing.hear({ type: 'selection', selection });
  pointing.hear({ type: 'selection', selection: { ...selection, selector: 'other' } });
  assert.equal(shown()?.[0], 'input');
  lies.at = null;
  pointing.moved();
  assert.equal(shown(), null, 'out of sight with its page');
  pointing.hear({ type: 'exit' });
  assert.deepEqual([pointing.get().phase, sent], ['off', []]);
});
