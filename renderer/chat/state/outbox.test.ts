import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TestClock } from '../../../shared/testClock.ts';
import type { ChatSendAnswer, Draft } from '../../../window-contract/requests/chat.ts';
import { returnedFiles } from '../../page/bags.ts';
import { createPermissionModes } from '../../permissions/permissionMode.ts';
import type { Refusal } from '../../state/bridge.ts';
import type { Conversation } from '../../state/conversations.ts';
import { createFakeApi, type FakeAnswers } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { madeUpConversation } from '../../testing/madeUp.ts';
import { createAdditions } from './additions.ts';
import { problemOf } from './chatState.ts';
import { createChats } from './chats.ts';
import { createOutbox, type OutboxOptions } from './outbox.ts';

interface Asked<T> {
  of: string;
  answer(answer: T): Promise<void>;
}
const settle = async () => {
  for (let turns = 0; turns < 8; turns++) await turn();
};
/** What is asked for, until the test answers it. */
function line<T>() {
  const all: Asked<T>[] = [];
  const ask = (of: string) =>
    new Promise<T>(resolve => {
      const answer = (given: T) => {
        resolve(given);
        return settle();
      };
      all.push({ of, answer });
    });
  return { all, ask };
}

/** The main process and Core, which outlive each page. */
function desk(left: Draft[] = []) {
  const added = new Map<string, string>();
  const kept = fakeDrafts(...left);
  /** A page of the window, in which a person presses keys. */
  function open(more: Partial<OutboxOptions> = {}, answers: FakeAnswers = {}) {
    const clock = new TestClock();
    const [sends, making, adding] = [line<ChatSendAnswer>(), line<Conversation | Refusal>(), line<boolean>()];
    const [removed, opened, ongoing] = [[] as string[], [] as string[], new Set<string>()];
    const keys: string[] = [];
    const files = new Map<string, { name: string; isThere: boolean; isUnfit: boolean }[]>();
    let tellFiles = () => {};
    const fake = createFakeApi({
      ...kept,
      'chat:send': (text, chat, along = [], { clientMessageId: _, ...options } = {}) => {
        const names = along.map(one => (one as { name: string }).name);
        const extra = Object.keys(options).length > 0 ? ` ${JSON.stringify(options)}` : '';
        return sends.ask(`${chat}: ${[text, ...names].join(' + ')}${extra}`);
      },
      'chat:cancel': () => ({ success: true, cancelled: 1, results: [{}] as never }),
      'conversation:loadMessages': () => [],
      'orchestrator:request': async (_path: string, init?: { body?: { text: string; clientMessageId: string } }) => {
        if (init?.body) {
          if (!(await adding.ask(init.body.text))) return { success: false as const, status: 409 };
          added.set(init.body.clientMessageId, 'pending');
        }
        const interjections = [...added].map(([clientMessageId, state]) => ({ clientMessageId, state }));
        return { success: true, status: 200, payload: { interjections } };
      },
      ...answers,
    } as FakeAnswers);
    const chats = createChats({
      api: fake.api,
      clock,
      isSending: id => outbox.stateOf(id) === 'sending',
      isBusy: id => outbox.isBusy(id),
      onRead: id => outbox.reading(id),
    });
    const filesIn = (bags: readonly string[]) => bags.flatMap(bag => files.get(bag) ?? []);
    const going = (bags: readonly string[]) => filesIn(bags).filter(one => !one.isUnfit);
    const outbox = createOutbox({
      api: fake.api,
      chats,
      clock,
      additions: createAdditions(fake.api, clock),
      ongoing: { put: ({ id }) => void ongoing.add(id), drop: id => void ongoing.delete(id) },
      conversations: {
        create(_title, _project, key = '') {
          keys.push(key);
          return making.ask(key);
        },
        touch() {},
        async remove(id) {
          removed.push(id);
          return null;
        },
      },
      along: {
        in(bags) {
          const those = going(bags);
          const waits = those.some(one => !one.isThere);
          const misses = filesIn(bags).filter(one => one.isUnfit);
          return { count: those.length, isPart: false, waits, stops: false, misses };
        },
        shown: going,
        bring: async () => {},
        given: async bags => going(bags),
        kept: bags => bags.flatMap(bag => going([bag]).map(({ name }) => ({ id: name, bag, about: { name } }))),
        drop: bags => bags.forEach(bag => void files.delete(bag)),
        subscribe: listener => void (tellFiles = listener),
      },
      onCreated: id => void opened.push(id),
      ...more,
    });
    chats.start();
    outbox.start();
    outbox.enterAs('lena');
    const type = (chat: string, text: string) => outbox.write(chat, outbox.textOf(chat) + text);
    return {
      clock,
      fake,
      files,
      chats,
      outbox,
      sends: sends.all,
      making: making.all,
      adding: adding.all,
      removed,
      opened,
      ongoing,
      keys,
      type,
      /** Types it, and presses Enter. */
      enter(chat: string, text: string) {
        type(chat, text);
        outbox.enter(chat);
      },
      /** It takes a moment until it can go along. */
      attach(chat: string, name: string) {
        const bag = outbox.bagFor(chat);
        const file = { name, isThere: false, isUnfit: false };
        files.set(bag, [...(files.get(bag) ?? []), file]);
        return async (isUnfit = false) => {
          Object.assign(file, { isThere: true, isUnfit });
          tellFiles();
          await settle();
        };
      },
      newChat: outbox.newChat,
      run(chat: string, runId: string, pending = true, reason?: string) {
        chats.change(chat, () => ({ isLoaded: true }));
        const run = { runId, pending, events: [] } as never;
        fake.emit('runtime:run', { sessionId: chat, runId, messageId: `a-${runId}`, requestId: 'q', run });
        const waitingUser = reason ? { reason } : null;
        if (pending) fake.emit('chat:turnLive', { sessionId: chat, runId, waitingUser } as never);
      },
      async moment() {
        await settle();
        await clock.advance(300);
        await settle();
      },
      sent: () => sends.all.map(({ of }) => of),
      shown: (chat: string) => chats.of(chat).messages.flatMap(one => (one.role === 'user' ? one.content : [])),
    };
  }
  return { open, added };
}
const made = (id: string) => madeUpConversation(id);
const REFUSED = { success: false, preflightFailed: true, errorCode: 'credit_week_exhausted' } as const;

/** What people do, and where each word and file is in the end. */
const ROWS: Record<string, () => Promise<void>> = {
  async 'a file that is given just before Enter goes along, also in a new chat'() {
    for (const chat of ['c', '']) {
      const { attach, enter, making, sent, moment } = desk().open();
      const comes = attach(chat, 'Plan.pdf');
      enter(chat, 'Look at this');
      await making[0]?.answer(made('c'));
      await moment();
      assert.deepEqual(sent(), []);
      await comes();
      assert.deepEqual(sent(), ['c: Look at this + Plan.pdf']);
    }
  },
  async 'no message goes without a file that turns out not to fit after Enter, until the person has seen that'() {
    for (const text of ['Look at this', '']) {
      const { attach, enter, outbox, sent } = desk().open();
      const comes = attach('c', 'Huge.bin');
      enter('c', text);
      await comes(true);
      assert.deepEqual([sent(), outbox.textOf('c')], [[], text]);
      outbox.enter('c');
      await settle();
      assert.deepEqual(sent(), text ? [`c: ${text}`] : []);
    }
  },
  async 'what the person has seen that it does not fit holds no message that waits for another file'() {
    const { attach, enter, sent } = desk().open();
    await attach('c', 'Huge.bin')(true);
    const comes = attach('c', 'Plan.pdf');
    enter('c', 'Look at this');
    await comes();
    assert.deepEqual(sent(), ['c: Look at this + Plan.pdf']);
  },
  async 'a file that is given after Enter goes with the next message'() {
    const { attach, enter, making, sends, sent, moment } = desk().open();
    enter('', 'First');
    const comes = attach('', 'Plan.pdf');
    await making[0]!.answer(made('c'));
    await comes();
    assert.deepEqual(sent(), ['c: First']);
    await sends[0]!.answer({ success: true });
    enter('c', 'Second');
    await moment();
    assert.deepEqual(sent(), ['c: First', 'c: Second + Plan.pdf']);
  },
  async 'Stop right after Enter takes the message back, whatever it waits for'() {
    for (const slow of ['isThere', 'choose'] as const) {
      const waits = Promise.withResolvers<void>();
      const { enter, outbox, sent, shown } = desk().open({
        ...(slow === 'isThere' && { isThere: () => waits.promise.then(() => true) }),
        ...(slow === 'choose' && { choose: () => () => waits.promise.then(() => ({})) }),
      });
      enter('c', 'Hello');
      assert.deepEqual([shown('c'), outbox.stateOf('c')], [['Hello'], 'sending']);
      outbox.stop('c');
      waits.resolve();
      await settle();
      assert.deepEqual([sent(), outbox.textOf('c'), shown('c')], [[], 'Hello', []]);
      assert.deepEqual([outbox.stateOf('c'), outbox.isStopping('c')], ['ready', false]);
    }
  },
  async 'Stop in a new chat that is still being made leaves no conversation behind'() {
    const { enter, outbox, making, removed, sent } = desk().open();
    enter('', 'Hello');
    outbox.stop('');
    await making[0]!.answer(made('c'));
    assert.deepEqual([sent(), outbox.textOf(''), removed], [[], 'Hello', ['c']]);
  },
  async 'what was added to an answer stays there when an earlier answer is read, and is a message in the end'() {
    const { open, added } = desk();
    const { enter, adding, run, outbox, ongoing, fake, shown } = open();
    run('c', 'now');
    enter('c', 'And boots');
    await adding[0]!.answer(true);
    run('c', 'earlier', false);
    await settle();
    assert.deepEqual([outbox.textOf('c'), ongoing.size], ['', 1]);
    for (const id of added.keys()) added.set(id, 'consumed');
    const message = { id: 'm', messageId: 'm', conversationSeq: 2, role: 'user', content: 'And boots', timestamp: 1 };
    fake.answers['conversation:loadMessages'] = (() => [message]) as never;
    run('c', 'now', false);
    await settle();
    assert.deepEqual([outbox.textOf('c'), ongoing.size, outbox.get().list], ['', 0, []]);
    assert.deepEqual(shown('c'), ['And boots']);
  },
  async 'what came too late for its answer is in the field again, also after a reload'() {
    for (const isReloaded of [false, true]) {
      const { open, added } = desk();
      let page = open();
      page.run('c', 'r');
      for (const text of ['Taken', 'Late', 'Later']) {
        page.enter('c', text);
        await page.adding.at(-1)!.answer(true);
      }
      added.set([...added.keys()][0]!, 'consumed');
      if (isReloaded) {
        page.outbox.flush();
        page = open();
        page.run('c', 'r');
        await page.chats.load('c');
        await settle();
        assert.deepEqual([page.outbox.textOf('c'), page.ongoing.size], ['', 2]);
      }
      page.run('c', 'r', false);
      await settle();
      assert.deepEqual([page.outbox.textOf('c'), page.ongoing.size], ['Late\n\nLater', 0]);
    }
  },
  async 'what a run did not take in any more goes to the one that works by then'() {
    const { open, added } = desk();
    const { enter, adding, run, outbox } = open();
    run('c', 'first');
    enter('c', 'And boots');
    run('c', 'first', false);
    run('c', 'of the phone');
    await adding[0]!.answer(true);
    assert.equal(outbox.textOf('c'), '');
    for (const id of added.keys()) added.set(id, 'consumed');
    run('c', 'of the phone', false);
    await settle();
    assert.deepEqual([outbox.textOf('c'), outbox.get().list], ['', []]);
  },
  async 'what a run takes in while somebody asks what it has taken in does not come back'() {
    for (const how of ['it works already', 'it begins then', 'after a reload']) {
      const isReloaded = how === 'after a reload';
      const { open, added } = desk();
      let page = open();
      page.run('c', 'first');
      page.enter('c', 'And boots');
      await page.adding[0]!.answer(true);
      page.outbox.flush();
      if (isReloaded) page = open();
      const answered = Promise.withResolvers<void>();
      const told = { interjections: [{ clientMessageId: [...added.keys()][0], state: 'pending' }] };
      const { 'orchestrator:request': next } = page.fake.answers;
      page.fake.answers['orchestrator:request'] = (async () => {
        await answered.promise;
        return { success: true, status: 200, payload: told };
      }) as never;
      if (how === 'it begins then') page.run('c', 'first', false);
      page.run('c', 'of the phone');
      if (isReloaded) await page.chats.load('c');
      else page.run('c', 'first', false);
      await settle();
      page.run('c', 'of the phone', false);
      for (const id of added.keys()) added.set(id, 'consumed');
      page.fake.answers['orchestrator:request'] = next!;
      answered.resolve();
      await settle();
      assert.deepEqual([page.outbox.textOf('c'), page.outbox.get().list], ['', []]);
    }
  },
  async 'what was refused does not come back again from a reading of the chat that began before'() {
    const read = Promise.withResolvers<void>();
    const { enter, outbox, sends, sent, chats, fake } = desk().open();
    enter('c', 'Hello');
    await settle();
    const [, , , , options] = fake.asked.find(([name]) => name === 'chat:send')!;
    const { clientMessageId: id } = options as { clientMessageId: string };
    fake.answers['conversation:loadMessages'] = async () => {
      await read.promise;
      return [{ id, messageId: id, role: 'user', content: 'Hello', status: 'unsent' }] as never;
    };
    void chats.load('c');
    await sends[0]!.answer(REFUSED);
    outbox.write('c', 'Hello again');
    outbox.enter('c');
    read.resolve();
    await settle();
    assert.deepEqual([sent(), outbox.textOf('c')], [['c: Hello', 'c: Hello again'], '']);
  },
  async 'a file that is added to a draft is there with it after a reload'() {
    const { open } = desk();
    const page = open();
    page.type('c', 'Look at');
    await page.clock.advance(1_000);
    page.attach('c', 'Plan.pdf');
    await page.clock.advance(1_000);
    const bags = page.outbox.bagsOf('c');
    const later = open();
    await settle();
    assert.deepEqual([later.outbox.textOf('c'), later.outbox.bagsOf('c')], ['Look at', bags]);
    assert.deepEqual(returnedFiles.get(), new Map([[bags[0], [{ name: 'Plan.pdf' }]]]));
    returnedFiles.set(new Map());
  },
  async 'what a chat may do comes back with the words that it was chosen for, as long as Core does not know it'() {
    const { open } = desk();
    const heard = Promise.withResolvers<{ success: true; payload: object }>();
    const modesOfPage = () =>
      createPermissionModes(createFakeApi({ 'permissionAuto:request': () => heard.promise }).api);
    const [modes, later, last] = [modesOfPage(), modesOfPage(), modesOfPage()];
    const { type, clock } = open({ modes });
    type('', 'Move the files');
    type('c', 'And these');
    await clock.advance(1_000);
    modes.chooseForNew('plan');
    const set = modes.set('c', 'ask');
    await clock.advance(1_000);
    open({ modes: later });
    await settle();
    assert.deepEqual([later.chosen(''), later.chosen('c')], ['plan', 'ask']);
    assert.deepEqual(later.forMessage('c')('c'), { permissionMode: 'ask' });
    heard.resolve({ success: true, payload: {} });
    await set;
    await clock.advance(1_000);
    open({ modes: last });
    await settle();
    assert.deepEqual([last.chosen(''), last.chosen('c')], ['plan', null]);
  },
  async 'a file that an earlier page left stays, also where its text is deleted before it is known'() {
    const along = {
      in: () => ({ count: 0, isPart: false, waits: false, stops: false }),
      shown: () => [],
      bring: async () => {},
      given: async () => [],
      drop() {},
      isKnown: () => false,
      subscribe() {},
    };
    const { outbox } = desk([{ sessionId: 'c', text: 'Look', bags: ['bag:plan'], onTheWay: [] }]).open({ along });
    await settle();
    outbox.write('c', '');
    assert.deepEqual(outbox.bagsOf('c'), ['bag:plan']);
  },
  async 'a file that was still being looked at when Enter was pressed is in sight while it goes up'() {
    const going: { name: string }[] = [];
    let tellFiles = () => {};
    const along = {
      in: () => ({ count: going.length, isPart: false, waits: going.length === 0, stops: false }),
      shown: () => going,
      bring: () => new Promise<void>(() => {}),
      given: async () => going,
      drop() {},
      subscribe: (listener: () => void) => void (tellFiles = listener),
    };
    const { enter, chats, outbox } = desk().open({ along });
    outbox.bagFor('c');
    enter('c', 'Look');
    going.push({ name: 'Photo.jpg' });
    tellFiles();
    assert.deepEqual(chats.of('c').messages.at(-1)?.attachments, [{ name: 'Photo.jpg' }]);
  },
  async 'each new chat keeps what was chosen for it'() {
    const mode = { permissionMode: 'ask' };
    const { enter, newChat, making, sent } = desk().open({
      choose() {
        const sealed = { ...mode };
        return async () => sealed;
      },
    });
    enter('', 'One');
    newChat();
    mode.permissionMode = 'auto';
    enter('', 'Two');
    await making[1]!.answer(made('two'));
    await making[0]!.answer(made('one'));
    assert.deepEqual(sent(), ['two: Two {"permissionMode":"auto"}', 'one: One {"permissionMode":"ask"}']);
  },
  async 'a new chat whose making was not answered is asked for again as the same one, and no other chat is'() {
    const { enter, newChat, outbox, making, keys } = desk().open();
    enter('', 'One');
    await making[0]!.answer({ success: false, unclear: true });
    assert.equal(outbox.textOf(''), 'One');
    outbox.enter('');
    newChat();
    enter('', 'Another');
    assert.deepEqual([keys[0] === keys[1], keys[1] === keys[2]], [true, false]);
  },
  async 'what was sent before a crash is found before anything else goes out'() {
    const left = { sessionId: 'c', text: 'Half a', onTheWay: [{ id: 'm1', text: 'Lost' }] };
    let isDown = true;
    const { enter, clock, outbox, sent } = desk([left]).open(
      {},
      {
        'conversation:loadMessages': () => (isDown ? { success: false } : []),
      },
    );
    await settle();
    enter('c', ' thought');
    await settle();
    assert.deepEqual([sent(), outbox.textOf('c')], [[], '']);
    isDown = false;
    await clock.advance(3_000);
    await settle();
    assert.deepEqual([sent(), outbox.textOf('c')], [['c: Half a thought'], 'Lost']);
  },
  async 'what becomes unclear only while a chat is read waits for the next reading'() {
    const asked = Promise.withResolvers<void>();
    const unsent = { id: 'p', messageId: 'p', role: 'user', content: 'From the phone', status: 'unsent' };
    const { outbox, sends } = desk([{ sessionId: 'c', text: '', onTheWay: [{ id: 'm1', text: 'Lost' }] }]).open(
      {},
      {
        'conversation:loadMessages': () => [unsent] as never,
        'orchestrator:request': () =>
          asked.promise.then(() => ({ success: true, status: 200, payload: { interjections: [] } })),
      },
    );
    await settle();
    await sends[0]!.answer({ success: false, isOpen: true });
    asked.resolve();
    await settle();
    assert.equal(outbox.textOf('c'), 'Lost');
  },
  async 'what was sent before a crash to a chat that is gone by now is in its field again'() {
    const left = { sessionId: 'c', text: '', onTheWay: [{ id: 'm1', text: 'Lost' }] };
    const answers = { 'conversation:loadMessages': () => ({ success: false as const }) };
    const { clock, outbox } = desk([left]).open({ isGone: () => true }, answers);
    await settle();
    assert.equal(outbox.textOf('c'), 'Lost');
    await clock.advance(3_000);
    assert.equal(clock.waiting, 0);
  },
  async 'Enter while an answer is being stopped sends as soon as that is over'() {
    const { enter, outbox, run, sent, moment } = desk().open();
    run('c', 'r');
    outbox.stop('c');
    enter('c', 'Instead, do this');
    await moment();
    assert.deepEqual([sent(), outbox.isStopping('c'), outbox.textOf('c')], [[], true, '']);
    run('c', 'r', false);
    await moment();
    assert.deepEqual([sent(), outbox.isStopping('c')], [['c: Instead, do this'], false]);
  },
  async 'what waits in a chat that is deleted elsewhere is in its field again'() {
    let isGone = false;
    const { enter, outbox, run, chats } = desk().open({ isGone: () => isGone });
    run('c', 'r', true, 'browser_takeover');
    enter('c', 'And then');
    assert.deepEqual(
      outbox.waitingIn('c').map(({ text }) => text),
      ['And then'],
    );
    isGone = true;
    chats.change('c', () => ({ failure: { success: false } }));
    assert.deepEqual([outbox.textOf('c'), outbox.waitingIn('c')], ['And then', []]);
    outbox.takeToNew('c');
    assert.equal(outbox.textOf(''), 'And then');
  },
  async 'what waits for an answer that nobody follows any more goes as soon as that is over, or comes back'() {
    for (const isDeleted of [false, true]) {
      let isGone = false;
      const { enter, outbox, run, fake, sent, clock, moment } = desk().open({
        isGone: () => isGone,
        lookUp: async () => void (isGone = isDeleted),
      });
      run('c', 'r', true, 'tool_approval');
      enter('c', 'And then');
      fake.answers['conversation:loadMessages'] = () => {
        if (isDeleted) return { success: false };
        run('c', 'r', false);
        return [];
      };
      fake.emit('chat:error', { sessionId: 'c', runId: 'r', code: 'http_404', reconnecting: false, lost: true });
      await moment();
      await clock.advance(3_000);
      await moment();
      assert.deepEqual([sent(), outbox.textOf('c')], isDeleted ? [[], 'And then'] : [['c: And then'], '']);
    }
  },
  async 'what an answer has taken in comes to rest where its chat is deleted elsewhere'() {
    let isGone = false;
    const { open, added } = desk();
    const { enter, outbox, run, adding, chats } = open({ isGone: () => isGone });
    run('c', 'r');
    enter('c', 'And boots');
    await adding[0]!.answer(true);
    for (const id of added.keys()) added.set(id, 'consumed');
    isGone = true;
    chats.change('c', () => ({ failure: { success: false } }));
    await settle();
    assert.deepEqual([outbox.get().list, outbox.stateOf('c')], [[], 'ready']);
  },
  async 'a page that crashes leaves behind that its words were sent'() {
    for (const isAdded of [false, true]) {
      const { open } = desk();
      const { type, clock, run, outbox, sends, adding } = open();
      if (isAdded) run('c', 'r');
      type('c', 'Hello');
      await clock.advance(1_000);
      outbox.enter('c');
      await settle();
      assert.deepEqual([sends.length, adding.length], isAdded ? [0, 1] : [1, 0]);
      const next = open({}, { 'conversation:loadMessages': () => new Promise(() => {}) });
      await settle();
      assert.deepEqual([next.outbox.textOf('c'), next.outbox.isBusy('c')], ['', true]);
    }
  },
  async 'a file that is chosen while its message goes out comes to the next one, where that chat is by then'() {
    const { enter, outbox, making, sends } = desk().open();
    const bagNow = outbox.markField('');
    enter('', 'Hello');
    await making[0]!.answer(made('c'));
    await sends[0]!.answer({ success: true });
    const bag = bagNow();
    assert.deepEqual([outbox.bagsOf('c'), outbox.bagsOf('')], [[bag], []]);
  },
  async 'of a chat that the person deletes nothing is kept, also where its message comes back only then'() {
    const { open } = desk();
    const { attach, enter, type, outbox, sends, clock, files } = open();
    enter('c', 'On its way');
    await settle();
    type('c', 'Half a thought');
    await attach('c', 'Plan.pdf')();
    outbox.forget('c');
    await sends[0]!.answer({ success: false, errorCode: 'conversation_ended' });
    await clock.advance(1_000);
    assert.deepEqual([outbox.get().list, files.size], [[], 0]);
    const later = open();
    await settle();
    assert.deepEqual(later.outbox.get().list, []);
  },
  async 'where only buttons answer, what is typed waits for the decision'() {
    const { enter, outbox, run, adding, sent, moment } = desk().open();
    run('c', 'r', true, 'tool_approval');
    assert.equal(outbox.stateOf('c'), 'running');
    enter('c', 'Yes, add 50 more');
    await moment();
    assert.deepEqual([sent(), adding.length], [[], 0]);
    run('c', 'r');
    await settle();
    assert.deepEqual(
      adding.map(({ of }) => of),
      ['Yes, add 50 more'],
    );
  },
  async 'Stop counts also in the moment in which Core has the message and the window does not know its answer yet'() {
    const { enter, outbox, sends, run, fake } = desk().open();
    enter('c', 'Hello');
    await settle();
    await sends[0]!.answer({ success: true, runId: 'r' });
    assert.equal(outbox.stateOf('c'), 'sending');
    outbox.stop('c');
    assert.ok(outbox.isStopping('c'));
    run('c', 'r');
    await settle();
    assert.deepEqual([fake.asked.filter(([name]) => name === 'chat:cancel').length, outbox.isStopping('c')], [1, true]);
  },
  async 'a Stop that was not heard can be pressed again, also where something was being added to the answer'() {
    const { enter, outbox, run, adding, fake } = desk().open();
    run('c', 'r');
    enter('c', 'And boots');
    fake.answers['chat:cancel'] = () => ({ success: false, cancelled: 0, results: [] });
    outbox.stop('c');
    await adding[0]!.answer(true);
    assert.equal(outbox.isStopping('c'), false);
  },
  async 'what is sent while its refused chat is being taken back goes on in the new one'() {
    const removing = Promise.withResolvers<null>();
    const { enter, outbox, making, sends, sent } = desk().open({
      conversations: { create: () => Promise.resolve(made('c')), touch() {}, remove: () => removing.promise },
    });
    enter('', 'Hello');
    await settle();
    await sends[0]!.answer(REFUSED);
    assert.equal(outbox.textOf('c'), 'Hello');
    outbox.enter('c');
    removing.resolve(null);
    await settle();
    assert.deepEqual([sent(), outbox.textOf('c'), outbox.textOf(''), making.length], [['c: Hello'], '', 'Hello', 0]);
  },
  async 'what follows a message goes into its answer, and not into the chat, where the window hears of that late'() {
    const { enter, outbox, sends, sent, shown, run, adding, moment } = desk().open();
    enter('c', 'First');
    enter('c', 'Second');
    await settle();
    await sends[0]!.answer({ success: true, runId: 'r' });
    assert.deepEqual([sent(), shown('c')], [['c: First'], ['First']]);
    assert.deepEqual(
      outbox.waitingIn('c').map(({ text }) => text),
      ['Second'],
    );
    run('c', 'r');
    await moment();
    assert.deepEqual([sent().length, adding.map(({ of }) => of)], [1, ['Second']]);
  },
  async 'the field is told that it can send again, also where the window hears nothing of the answer'() {
    const { enter, outbox, sends, moment } = desk().open();
    enter('c', 'Hello');
    await settle();
    await sends[0]!.answer({ success: true });
    const told: string[] = [];
    outbox.now.subscribe(() => told.push(outbox.stateOf('c')));
    await moment();
    assert.deepEqual(told, ['ready']);
  },
  async 'a chat that has had a message stays, also where a later one is refused before it is read again'() {
    const { enter, making, sends, removed, chats, outbox, moment } = desk().open();
    enter('', 'Hello');
    await making[0]!.answer(made('c'));
    await sends[0]!.answer({ success: true });
    await moment();
    // Nobody has looked at it for long.
    chats.forget('c');
    enter('c', 'And more');
    await settle();
    await sends[1]!.answer(REFUSED);
    assert.deepEqual([removed, outbox.textOf('c')], [[], 'And more']);
  },
  async 'whoever stops a message has it back, and is told of no failure'() {
    const { enter, outbox, sends, chats } = desk().open();
    enter('c', 'Hello');
    await settle();
    outbox.stop('c');
    await sends[0]!.answer({ success: false, errorCode: 'stopped', error: 'The message was stopped.' });
    assert.deepEqual([outbox.textOf('c'), chats.of('c').problem], ['Hello', null]);
  },
  async 'what the last page sent stands there once, also where its chat is read before the drafts'() {
    const drafts = Promise.withResolvers<Draft[]>();
    const unsent = { id: 'm1', messageId: 'm1', role: 'user', content: 'Hello', status: 'unsent' };
    const { outbox, chats, shown } = desk().open(
      {},
      { 'chat:drafts': () => drafts.promise, 'conversation:loadMessages': () => [unsent] as never },
    );
    await chats.load('c');
    await settle();
    drafts.resolve([{ sessionId: 'c', text: '', onTheWay: [{ id: 'm1', text: 'Hello' }] }]);
    await settle();
    assert.deepEqual([outbox.get().list.map(({ id }) => id), shown('c')], [['m1'], ['Hello']]);
  },
  async 'what was refused and is sent again goes with what holds by then'() {
    let mode = 'auto';
    let isStopped = false;
    const first = Promise.withResolvers<void>();
    const { enter, outbox, sent, chats } = desk().open({
      isGone: () => isStopped,
      choose() {
        const permissionMode = mode;
        return () =>
          (permissionMode === 'auto' ? first.promise : Promise.resolve()).then(() => ({ permissionMode }) as never);
      },
    });
    enter('c', 'Hello');
    await settle();
    isStopped = true;
    chats.change('c', () => ({ failure: { success: false } }));
    isStopped = false;
    mode = 'ask';
    outbox.enter('c');
    first.resolve();
    await settle();
    assert.deepEqual(sent(), ['c: Hello {"permissionMode":"ask"}']);
  },
};
for (const [name, row] of Object.entries(ROWS)) test(name, row);

test('an addition of which nobody can tell whether it arrived is not sent by itself again, and not lost', async () => {
  for (const isThere of [true, false]) {
    let isDown = true;
    const id = { of: '' };
    const page = desk().open(
      {},
      {
        'conversation:loadMessages': () => (isDown ? { success: false } : []),
        'orchestrator:request': (async (_path: string, init?: { body?: { clientMessageId: string } }) => {
          if (init?.body) id.of = init.body.clientMessageId;
          if (isDown) return { success: false, unclear: true };
          return {
            success: true,
            status: 200,
            payload: { interjections: isThere ? [{ clientMessageId: id.of, state: 'consumed' }] : [] },
          };
        }) as never,
      },
    );
    page.run('c', 'r');
    page.enter('c', 'And boots');
    for (let times = 0; times < 4; times++) {
      await settle();
      await page.clock.advance(2_000);
    }
    await settle();
    isDown = false;
    page.run('c', 'r', false);
    await settle();
    await page.clock.advance(3_000);
    await page.moment();
    assert.deepEqual([page.sent(), page.outbox.textOf('c')], [[], isThere ? '' : 'And boots']);
  }
});

test('what follows the first message of a new chat goes where that went, in its order', async () => {
  const { open, added } = desk();
  const { enter, type, newChat, making, sends, sent, adding, outbox, run, moment, opened } = open();
  for (const text of ['First', 'Second', 'Third']) enter('', text);
  type('', 'Half a');
  newChat();
  await making[0]!.answer(made('c'));
  assert.deepEqual([sent(), opened, outbox.textOf('c')], [['c: First'], [], 'Half a']);
  run('c', 'r');
  await sends[0]!.answer({ success: true, runId: 'r' });
  await adding[0]!.answer(true);
  assert.deepEqual(
    adding.map(({ of }) => of),
    ['Second', 'Third'],
  );
  for (const id of added.keys()) added.set(id, 'consumed');
  await adding[1]!.answer(false);
  await moment();
  assert.deepEqual(
    outbox.waitingIn('c').map(({ text }) => text),
    ['Third'],
  );
  run('c', 'r', false);
  await moment();
  assert.deepEqual([sent(), outbox.textOf('c')], [['c: First', 'c: Third'], 'Half a']);
});

test('a refused text keeps its id as long as it stays as it was, and what follows it comes back, too', async () => {
  const { enter, type, outbox, sends, fake, chats, shown } = desk().open();
  enter('c', 'Hello');
  enter('c', 'And more');
  await settle();
  await sends[0]!.answer(REFUSED);
  assert.deepEqual([outbox.textOf('c'), shown('c')], ['Hello\n\nAnd more', []]);
  assert.equal(chats.of('c').problem?.errorCode, 'credit_week_exhausted');
  outbox.write('c', 'Hello');
  outbox.enter('c');
  assert.equal(chats.of('c').problem, null);
  await settle();
  await sends[1]!.answer(REFUSED);
  type('c', ' again');
  outbox.enter('c');
  await settle();
  const ids = fake.asked.flatMap(([name, , , , options]) =>
    name === 'chat:send' ? [(options as { clientMessageId: string }).clientMessageId] : [],
  );
  assert.deepEqual([ids[0] === ids[1], ids[1] === ids[2]], [true, false]);
});

test('what is being written stays when a button sends its words', async () => {
  const { type, outbox, sends, sent } = desk().open();
  type('c', 'Half a thou');
  const said = outbox.say('c', 'Plan it', { uiFollowup: 1 });
  await settle();
  assert.deepEqual([sent(), outbox.textOf('c')], [['c: Plan it {"uiFollowup":1}'], 'Half a thou']);
  await sends[0]!.answer({ success: false, errorCode: 'core_busy' });
  await said;
  assert.equal(outbox.textOf('c'), 'Plan it\n\nHalf a thou');
});

test('a refused first message leaves no conversation behind, unless it may have arrived there', async () => {
  for (const isUnclear of [false, true]) {
    const { enter, making, sends, removed, outbox, chats } = desk().open();
    enter('', 'Hello');
    await making[0]!.answer(made('c'));
    await sends[0]!.answer(isUnclear ? { success: false, unsettled: true } : REFUSED);
    assert.deepEqual([removed, outbox.textOf('')], isUnclear ? [[], ''] : [['c'], 'Hello']);
    if (isUnclear) assert.equal(outbox.textOf('c'), 'Hello');
    else assert.equal(chats.of('').problem?.errorCode, 'credit_week_exhausted');
  }
});

test('a question that comes in between is not answered by what was sent before it', async () => {
  const { enter, outbox, run, sends, sent, moment } = desk().open();
  enter('c', 'First');
  enter('c', 'Second');
  await settle();
  run('c', 'r', true, 'clarification');
  await sends[0]!.answer({ success: true, runId: 'r' });
  await moment();
  assert.deepEqual([outbox.textOf('c'), outbox.stateOf('c'), sent().length], ['Second', 'asked', 1]);
  outbox.enter('c');
  await settle();
  assert.equal(sent()[1], 'c: Second');
});

test('an answer that the main process has let go of is stopped all the same, or the person can press again', async () => {
  const { fake, chats, outbox, run } = desk().open();
  run('c', 'r');
  fake.answers['chat:cancel'] = () => ({ success: true, cancelled: 0, results: [] });
  fake.answers['run:cancel'] = () => ({ success: false, error: 'No' });
  outbox.stop('c');
  await settle();
  assert.deepEqual([problemOf(chats.of('c'))?.errorCode, outbox.isStopping('c')], ['not_stopped', false]);
  fake.answers['run:cancel'] = () => ({ success: true });
  outbox.stop('c');
  await settle();
  assert.deepEqual(
    fake.asked.flatMap(([name, runId]) => (name === 'run:cancel' ? [runId] : [])),
    ['r', 'r'],
  );
  assert.ok(outbox.isStopping('c'));
});

test('a message that the main process still sends is shown, and comes back when it is refused', async () => {
  const { type, chats, outbox, sends, sent, shown } = desk().open();
  chats.change('c', () => ({ isLoaded: true }));
  type('c', 'Next');
  outbox.show('c', { id: 'old', text: 'Left' });
  outbox.show('c', { id: 'old', text: 'Left' });
  assert.deepEqual([shown('c'), outbox.textOf('c')], [['Left'], 'Next']);
  assert.deepEqual(sent(), ['c: Left {"isUnderWay":true}']);
  await sends[0]!.answer(REFUSED);
  assert.deepEqual([shown('c'), outbox.textOf('c')], [[], 'Left\n\nNext']);
});

test('the chat is read until it tells what became of a message that nobody sends yet', async () => {
  for (const hasArrived of [true, false]) {
    const left = { id: 'old', messageId: 'old', role: 'user', content: 'Left' };
    const page = desk([{ sessionId: 'c', text: '', onTheWay: [{ id: 'old', text: 'Left' }] }]).open();
    page.fake.answers['conversation:loadMessages'] = () => [{ ...left, status: 'unsent' }] as never;
    await settle();
    await page.sends[0]!.answer({ success: false, isOpen: true });
    await page.clock.advance(3_000);
    await settle();
    assert.deepEqual([page.sends.length, page.outbox.textOf('c')], [2, '']);
    page.fake.answers['conversation:loadMessages'] = () => (hasArrived ? [left] : []) as never;
    await page.sends[1]!.answer({ success: false, isOpen: true });
    await page.clock.advance(3_000);
    await settle();
    assert.deepEqual([page.outbox.textOf('c'), page.shown('c')], hasArrived ? ['', ['Left']] : ['Left', []]);
  }
});

test('drafts come back to whoever wrote them, in the forms of earlier versions too', async () => {
  const { open } = desk([
    { sessionId: 'a', text: 'For a', onTheWay: [] },
    {
      sessionId: 'b',
      text: 'Next',
      onTheWay: [
        { id: 'm1', text: 'Arrived' },
        { id: 'm2', text: 'Lost' },
      ],
    },
    { sessionId: '', text: 'Later', onTheWay: [{ id: 'm3', text: 'First of a new chat' }] },
    { sessionId: 'new:m4', text: '', onTheWay: [{ id: 'm4', text: 'Of another' }] },
  ]);
  const found = [{ id: 'm1', messageId: 'm1', role: 'user', content: 'Arrived' }];
  let wasTaken = 0;
  const page = open({ onLeftInNew: () => void wasTaken++ }, { 'conversation:loadMessages': () => found as never });
  page.type('a', 'And more');
  await settle();
  const texts = () => ['a', 'b', ''].map(page.outbox.textOf);
  const kept = ['For a\n\nAnd more', 'Lost\n\nNext', 'First of a new chat\n\nLater\n\nOf another'];
  assert.deepEqual([texts(), wasTaken], [kept, 1]);
});
