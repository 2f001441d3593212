/**
 * Plays the same as `play.ts` around whole pages: what they ask, how long that takes and who hears of it. The main process
 * and the service outlive them.
 */
import assert from 'node:assert/strict';
import { settle, TestClock } from '../../../../shared/testClock.ts';
import type { ChatSendAnswer, WindowMessage } from '../../../../window-contract/requests/chat.ts';
import { createFakeApi, type FakeAnswers } from '../../../testing/fakeApi.ts';
import { fakeDrafts } from '../../../testing/fakeDrafts.ts';
import { madeUpConversation } from '../../../testing/madeUp.ts';
import { createAdditions } from '../additions.ts';
import { createChats } from '../chats.ts';
import { createOutbox } from '../outbox.ts';

/** Those that stand here twice happen more often. */
export const STEPS = [
  ...['rest', 'type', 'type', 'type', 'file', 'enter', 'enter', 'enter', 'say', 'stop', 'newChat', 'look', 'choose'],
  ...['flow', 'flow', 'flow', 'flow', 'flow', 'flow', 'serve', 'serve', 'refuse', 'lose', 'hear', 'hear', 'fileComes'],
  ...['news', 'news', 'ends', 'phone', 'time', 'time', 'reload', 'delete'],
] as const;
type What = (typeof STEPS)[number];
export type Step = readonly [what: What, which: number];
type How = 'serve' | 'refuse' | 'lose';

/** A word, or a file. */
interface Thing {
  /** In which it was written; null for a new one. */
  chat: string | null;
  /** All that was sent at the same Enter. */
  group: string | null;
  /** What was chosen at that moment. */
  mode: number;
  /** It was sent, and neither stopped nor given back since. */
  mayGo: boolean;
  hasArrived: boolean;
  /** Its chat was deleted after it had arrived: where nobody had heard of that yet, the person has it back. */
  isGone?: boolean;
}
interface Request {
  /** Does it there. */
  serve(how: How): void;
  /** Once it is done. */
  hear: (() => void) | null;
  /** Words that are being added to an answer of this chat. */
  adds?: string;
}
interface Sent {
  id: string;
  chat: string;
  text: string;
  files: readonly string[];
  isStopped: boolean;
  answer: PromiseWithResolvers<ChatSendAnswer>;
}
interface Chat {
  isGone: boolean;
  messages: { id: string; text: string }[];
  run: string | null;
  added: Map<string, { text: string; state: 'pending' | 'late' | 'consumed' }>;
}

const wordsIn = (text: string) => text.match(/\S+/g) ?? [];
const REFUSED = { success: false, preflightFailed: true, errorCode: 'core_busy' } as const;

export async function playPages(steps: readonly Step[]): Promise<void> {
  let ids = 0;
  const makeId = (of: string) => `${of}${++ids}`;
  const things = new Map<string, Thing>();
  const files = new Map<string, { bag: string; isThere: boolean }>();
  const chats = new Map<string, Chat>();
  const madeFor = new Map<string, string>();
  const underWay = new Map<string, Sent>();
  const outcomes = new Map<string, ChatSendAnswer>();
  const drafts = fakeDrafts();
  let requests: Request[] = [];
  let mode = 1;
  let at = 'a';
  let now = 0;

  const chatOf = (id: string): Chat => {
    const chat = chats.get(id) ?? { isGone: false, messages: [], run: null, added: new Map() };
    chats.set(id, chat);
    return chat;
  };

  function arrive(names: readonly string[], chat: string, chosen?: unknown) {
    const group = things.get(names[0]!)!.group;
    for (const name of names) {
      const thing = things.get(name)!;
      assert.ok(!thing.hasArrived || thing.isGone, `${name} arrives twice`);
      assert.ok(thing.mayGo, `${name} goes out, though nobody sent it, or it was stopped`);
      assert.ok(thing.chat === null || thing.chat === chat, `${name} comes to ${chat} from ${thing.chat}`);
      assert.equal(thing.group, group, `${name} was not sent with ${names[0]}`);
      if (chosen !== undefined) assert.equal(chosen, thing.mode, `${name} goes with what was chosen for another`);
      Object.assign(thing, { hasArrived: true, isGone: false, chat });
    }
    const left = [...things].filter(([, one]) => one.group === group && !one.hasArrived);
    assert.deepEqual(left, [], 'what was sent together stays together');
  }
  /** `isLate`: it has taken in nothing that came last. */
  function endRun(id: string, isLate = false) {
    const chat = chatOf(id);
    for (const one of chat.added.values()) {
      if (one.state !== 'pending') continue;
      one.state = isLate ? 'late' : 'consumed';
      if (!isLate) arrive(wordsIn(one.text), id);
    }
    chat.run = null;
  }

  /** The main process sends it whatever becomes of the page. */
  function send(sent: Sent, chosen: unknown) {
    underWay.set(sent.id, sent);
    const end = (answer: ChatSendAnswer) => {
      underWay.delete(sent.id);
      outcomes.set(sent.id, answer);
      if (answer.success && ids % 2 === 0) news(sent.chat);
      sent.answer.resolve(answer);
    };
    const request: Request = {
      hear: null,
      serve(how) {
        const chat = chatOf(sent.chat);
        const isKnown = chat.messages.some(one => one.id === sent.id);
        let answer: ChatSendAnswer = REFUSED;
        if (sent.isStopped) answer = { success: false, errorCode: 'stopped' };
        else if (isKnown) answer = { success: true };
        else if (how === 'serve' && chat.run === null && !chat.isGone) {
          arrive([...wordsIn(sent.text), ...sent.files], sent.chat, chosen);
          chat.messages.push(sent);
          chat.run = makeId('run');
          answer = { success: true, runId: chat.run };
        }
        request.hear = () => end(answer);
      },
    };
    requests.push(request);
  }

  function open() {
    const mine = ++now;
    const clock = new TestClock();
    /** A page that is gone hears nothing, and keeps nothing. */
    const heard = <T>(answer: Promise<T>) =>
      new Promise<T>(resolve => void answer.then(value => mine === now && resolve(value)));
    const ask = <T>(serve: (how: How) => T, adds?: string): Promise<T> => {
      const { promise, resolve } = Promise.withResolvers<T>();
      const request: Request = {
        hear: null,
        serve(how) {
          const answer = serve(how);
          request.hear = () => resolve(answer);
        },
        ...(adds && { adds }),
      };
      requests.push(request);
      return heard(promise);
    };
    const filesIn = (bags: readonly string[]) => [...files].filter(([, { bag }]) => bags.includes(bag));

    const fake = createFakeApi({
      'chat:drafts': drafts['chat:drafts']!,
      'chat:keepDraft': (...draft) => void (mine === now && drafts['chat:keepDraft']!(...draft)),
      'chat:send': (text = '', chat = '', along = [], { clientMessageId: id = '', isUnderWay, ...chosen } = {}) => {
        const known = underWay.get(id);
        if (known) return heard(known.answer.promise);
        if (isUnderWay) return outcomes.get(id) ?? { success: false, isOpen: true };
        const sent = { id, chat: chat!, text: text!, files: along as string[], isStopped: false };
        const answer = Promise.withResolvers<ChatSendAnswer>();
        send({ ...sent, answer }, chosen['mode']);
        return heard(answer.promise);
      },
      'chat:cancel': chat =>
        ask(how => {
          if (how !== 'serve') return { success: false, cancelled: 0, results: [] };
          const there = chatOf(chat!);
          const meant = [...underWay.values()].filter(one => one.chat === chat);
          const results = [...meant, ...(there.run ? [there.run] : [])].map(() => ({})) as never[];
          for (const one of meant) one.isStopped = true;
          endRun(chat!);
          return { success: true, cancelled: results.length, results };
        }),
      'run:cancel': run =>
        ask(how => {
          if (how === 'serve') for (const [id, chat] of chats) if (chat.run === run) endRun(id);
          return { success: how === 'serve' };
        }),
      'conversation:loadMessages': chat => {
        const left = [...underWay.values()].filter(one => one.chat === chat);
        return ask(how => {
          const { messages, isGone } = chatOf(chat!);
          if (how !== 'serve' || isGone) return { success: false };
          const shown = (status: 'complete' | 'unsent') => (one: { id: string; text: string }) =>
            ({ id: one.id, messageId: one.id, role: 'user', content: one.text, status }) as WindowMessage;
          const unsent = left.filter(one => !messages.some(({ id }) => id === one.id));
          news(chat!);
          return [...messages.map(shown('complete')), ...unsent.map(shown('unsent'))];
        });
      },
      'run:statusLineRead': () => ({ success: false }),
      'orchestrator:request': (path: string, init: { body?: { text: string; clientMessageId: string } } = {}) => {
        const chat = /conversations\/([^/]+)/.exec(path)![1]!;
        const there = chatOf(chat);
        const { body } = init;
        if (body) {
          // One that began on the phone meanwhile may be unknown here, and so would be where the words went.
          const meant = there.run;
          return ask(how => {
            const isTaken = meant !== null && there.run === meant && how !== 'refuse';
            if (isTaken) there.added.set(body.clientMessageId, { text: body.text, state: 'pending' });
            if (how === 'lose') return { success: false, unclear: true };
            return isTaken ? { success: true, status: 200, payload: {} } : { success: false, status: 409 };
          }, chat);
        }
        const before = requests.filter(one => one.adds === chat && !one.hear);
        return ask(() => {
          for (const one of before) if (!one.hear) one.serve('serve');
          const interjections = [...there.added].map(([clientMessageId, { state }]) => ({
            clientMessageId,
            state: state === 'consumed' ? state : 'pending',
          }));
          return { success: true, status: 200, payload: { interjections } };
        });
      },
    } as FakeAnswers);

    const held = createChats({
      api: fake.api,
      clock,
      isSending: id => outbox.stateOf(id) === 'sending',
      isBusy: id => outbox.isBusy(id),
      onRead: id => outbox.reading(id),
    });
    let tellFiles = () => {};
    const outbox = createOutbox({
      api: fake.api,
      chats: held,
      clock,
      makeId: () => makeId('m'),
      additions: createAdditions(fake.api, clock),
      conversations: {
        create: (_title, _project, key = '') =>
          ask(how => {
            if (how === 'refuse') return { success: false as const };
            madeFor.set(key, madeFor.get(key) ?? makeId('chat'));
            return how === 'lose' ? { success: false as const, unclear: true } : madeUpConversation(madeFor.get(key)!);
          }),
        touch() {},
        remove: () => ask(how => (how === 'serve' ? null : { success: false as const })),
      },
      choose() {
        const sealed = mode;
        return () => ask(() => ({ mode: sealed }));
      },
      along: {
        in(bags) {
          const those = filesIn(bags);
          const waits = those.some(([, one]) => !one.isThere);
          return { count: those.length, isPart: false, waits, stops: false };
        },
        shown: bags => filesIn(bags).map(([name]) => name),
        bring: async () => {},
        given: bags => ask(() => filesIn(bags).map(([name]) => name)),
        drop: bags => filesIn(bags).forEach(([name]) => void files.delete(name)),
        subscribe: listener => void (tellFiles = listener),
      },
      isGone: id => chats.get(id)?.isGone === true && Boolean(held.of(id).failure),
      onCreated(id) {
        if (at === '') at = id;
      },
      onMoved(from, to) {
        if (at === from && to === '') at = '';
      },
      onTakenBack(id) {
        for (const thing of things.values()) if (thing.chat === id && !thing.hasArrived) thing.chat = null;
        if (at === id) at = '';
      },
    });
    held.start();
    outbox.start();
    outbox.enterAs('lena');
    return { clock, fake, chats: held, outbox, told: new Set<string>(), tellFiles: () => tellFiles() };
  }
  let page = open();

  /** The page hears how it stands in a chat. */
  function news(id: string) {
    const { run } = chatOf(id);
    const tell = (runId: string, pending: boolean) =>
      page.fake.emit('runtime:run', {
        sessionId: id,
        runId,
        messageId: `a-${runId}`,
        requestId: '',
        run: { runId, pending, events: [] },
      } as never);
    page.chats.change(id, () => ({}));
    for (const one of page.chats.of(id).runs.keys()) if (one !== run) tell(one, false);
    if (run) tell(run, true);
  }

  /** Each word and file stands in one record, or is at the service. */
  function look(isOver = false) {
    const seen = new Map<string, string>();
    for (const { text, bags, phase, place } of page.outbox.get().list) {
      const along = [...files].flatMap(([name, { bag }]) => (bags.includes(bag) ? name : []));
      for (const name of [...wordsIn(text), ...along]) {
        assert.ok(!seen.has(name), `${name} stands twice`);
        seen.set(name, phase);
        const thing = things.get(name)!;
        if (phase !== 'written') continue;
        assert.ok(!thing.hasArrived || thing.isGone, `${name} has arrived, and stands in the field`);
        assert.ok(thing.chat === null || thing.chat === place, `${name} of ${thing.chat} stands in ${place}`);
        Object.assign(thing, { mayGo: false, group: null });
      }
    }
    for (const [name, { hasArrived }] of things) assert.ok(hasArrived || seen.has(name), `${name} is lost`);
    if (isOver)
      assert.deepEqual(
        [...seen.values()].filter(phase => phase !== 'written'),
        [],
        'all has come to rest',
      );
  }

  const pick = <T>(all: readonly T[], which: number): T | undefined => all[which % Math.max(1, all.length)];
  function step(what: What, which: number) {
    const { outbox } = page;
    const place = at === '' ? null : at;
    const fresh = { chat: place, group: null, mode, mayGo: false, hasArrived: false };
    const chat = pick([...chats.keys()], which);
    switch (what) {
      case 'type': {
        const word = makeId('word');
        things.set(word, fresh);
        return outbox.write(at, `${outbox.textOf(at)} ${word}`);
      }
      case 'file': {
        const file = makeId('file');
        const bag = outbox.bagFor(at);
        things.set(file, fresh);
        files.set(file, { bag, isThere: false });
        return;
      }
      case 'enter': {
        if (chats.get(at)?.isGone && page.chats.of(at).failure) {
          for (const thing of things.values()) if (thing.chat === at) thing.chat = null;
          outbox.takeToNew(at);
          at = '';
          return;
        }
        const along = [...files].flatMap(([name, { bag }]) => (outbox.bagsOf(at).includes(bag) ? name : []));
        const group = makeId('group');
        for (const name of [...wordsIn(outbox.textOf(at)), ...along]) {
          Object.assign(things.get(name)!, { group, mode, mayGo: true });
        }
        return outbox.enter(at);
      }
      case 'say': {
        const word = makeId('word');
        things.set(word, { ...fresh, group: makeId('group'), mayGo: true });
        return void outbox.say(at, word);
      }
      case 'stop':
        return outbox.stop(at);
      case 'newChat':
        at = '';
        return outbox.newChat();
      case 'look':
        at = pick([...chats.keys(), ''], which)!;
        return at !== '' && void page.chats.load(at);
      case 'choose':
        return void mode++;
      case 'flow': {
        const request = pick(requests, which);
        requests = requests.filter(one => one !== request);
        if (request && !request.hear) request.serve('serve');
        return request?.hear?.();
      }
      case 'serve':
      case 'refuse':
      case 'lose':
        return pick(
          requests.filter(one => !one.hear),
          which,
        )?.serve(what);
      case 'hear': {
        const request = pick(
          requests.filter(one => one.hear),
          which,
        );
        requests = requests.filter(one => one !== request);
        return request?.hear?.();
      }
      case 'fileComes': {
        const file = pick(
          [...files.values()].filter(one => !one.isThere),
          which,
        );
        if (file) file.isThere = true;
        return page.tellFiles();
      }
      case 'news':
        return chat && news(chat);
      case 'ends':
        return chat && endRun(chat, which === 0);
      case 'delete':
        if (!chat || which > 1) return;
        endRun(chat);
        chatOf(chat).isGone = true;
        for (const thing of things.values()) if (thing.chat === chat && thing.hasArrived) thing.isGone = true;
        return;
      case 'phone':
        if (chat && !chatOf(chat).isGone) chatOf(chat).run ??= makeId('run');
        return;
      case 'rest':
      case 'time':
        return;
      case 'reload':
        outbox.flush();
        page = open();
        if (at !== '') void page.chats.load(at);
    }
  }

  for (const id of ['a', 'b']) chatOf(id);
  void page.chats.load(at);
  await settle();
  for (const [what, which] of steps) {
    step(what, which);
    if (what === 'time') await page.clock.advance([300, 2_000, 3_000][which % 3]!);
    await settle();
    look();
  }
  for (let rounds = 0; rounds < 60; rounds++) {
    for (const file of files.values()) file.isThere = true;
    page.tellFiles();
    for (const id of chats.keys()) {
      endRun(id);
      news(id);
    }
    await settle();
    for (const one of requests.splice(0)) {
      if (!one.hear) one.serve('serve');
      one.hear!();
      await settle();
    }
    await page.clock.advance(1_000);
    look();
  }
  look(true);
}
