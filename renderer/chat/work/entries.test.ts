import assert from 'node:assert/strict';
import test from 'node:test';
import { settle } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { playedChats } from '../../testing/playedChats.ts';
import { chatWords } from '../../words/chat.ts';
import { wordsIn } from '../../words/useWords.ts';
import { createChats } from '../chats.ts';
import { messageFacts } from '../facts.ts';
import { foldedWork, workEntries } from './entries.ts';
import type { Speech, WorkEntry } from './lines.ts';

const speech: Speech = { t: wordsIn(chatWords, 'en'), language: 'en' };

/** Plays a script of the local Core through the readers of the main process. */
async function played(text: string) {
  const fake = createFakeApi(playedChats({ language: 'en', pace: 0 }));
  Object.assign(globalThis, { fake });
  const chats = createChats({ api: fake.api });
  chats.start();
  await chats.load('c');
  await fake.api.chat.send(text, 'c', [], { clientMessageId: 'q' });
  while (chats.of('c').runs.get('played-1')?.run?.pending !== false) await settle();
  const reply = chats.of('c').messages.at(-1)!;
  return { reply, live: chats.of('c').runs.get('played-1')! };
}
const told = ({ view, status }: WorkEntry) =>
  view.type === 'said' ? view.text : [view.title, view.about, status].filter(Boolean).join(' | ');

test('steps and words stand in the order in which they came', async () => {
  const cases: [string, string[]][] = [
    [
      '/tools',
      [
        'I read the function and run its tests.',
        'Read a file | src/sum.ts | done',
        'Ran the tests | npm test | done',
        'An empty list has no first number. I give it one.',
        'Changed a file | src/sum.ts | done',
      ],
    ],
    [
      '/desktop',
      [
        'Open the notes | done',
        'Write the shopping list | done',
        'Checked the result | Write the shopping list | done',
      ],
    ],
    ['/project', ['Changed 2 files | +14 −1 | done', 'Checked the change | npm test | done']],
    ['/plain', []],
  ];
  for (const [text, lines] of cases) {
    const { live, reply } = await played(text);
    assert.deepEqual(workEntries(live, reply.content ?? '', speech).map(told), lines, text);
  }
});

test('a failed command opens to what it wrote and how it ended', async () => {
  const { live } = await played('/tools');
  const line = workEntries(live, '', speech).find(({ kind }) => kind === 'command')?.view;
  assert.ok(line?.type === 'line');
  const [output, end] = line.details;
  assert.match(output?.type === 'code' ? output.text : '', /^\$ npm test\n.*# fail 1$/s);
  assert.deepEqual(end, { type: 'text', text: 'Ended with code 1' });
});

test('many steps of one kind fold into one line, but none that failed', async () => {
  const { live } = await played('/tools');
  const [, file] = workEntries(live, '', speech);
  const entries = Array.from(
    { length: 6 },
    (_, at) => ({ ...file!, key: `${at}`, status: at === 5 ? 'failed' : 'done' }) as const,
  );
  assert.deepEqual(
    foldedWork(entries).map(item => (item.type === 'group' ? item.nodes.length : item.type)),
    [5, 'entry'],
  );
});

test('the details of a reply name its model, its sources and how long it took', async () => {
  const { reply, live } = await played('/search');
  const facts = Object.fromEntries(messageFacts(reply, live, speech).map(({ label, values }) => [label, values]));
  assert.deepEqual(facts['Sources'], [{ href: 'https://example.com/', text: 'Example Domain' }]);
  assert.deepEqual(facts['Model'], ['deepseek/deepseek-v4.1-flash']);
  assert.equal(facts['Cost'], undefined);
});
