import { MODELS } from './account/models.ts';
import type { Conversation, History } from './chat/conversations.ts';
import type { Core } from './core.ts';
import type { Account } from './server/accounts.ts';
import { hex, iso, secret } from './server/accounts.ts';
import type { Records } from './server/records.ts';

/** Who a person or a test signs in as. */
export interface Person {
  userId: string;
  email: string;
  password: string;
}

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const CONVERSATIONS = 120;
const LONGEST = 1_000;

const TOPICS: readonly [title: string, question: string, answer: string][] = [
  [
    'Packing for the coast',
    'What should I pack for three days at the sea in October?',
    'For **three days** in October:\n\n- a warm layer and a rain jacket\n- shoes that may get wet\n- a book\n\nEvenings are cool; the sea is not.',
  ],
  [
    'Sorting a list in TypeScript',
    'How do I sort records by two keys?',
    'Compare the first key, and the second where the first is equal:\n\n```ts\nrows.sort((a, b) => a.year - b.year || a.name.localeCompare(b.name));\n```\n\n`sort` changes the list itself; `toSorted` gives a new one.',
  ],
  [
    '周末做什么菜',
    '周末六个人吃饭，做什么比较省事？',
    '可以试试这三道：\n\n1. 番茄牛腩，前一天就能炖好\n2. 清炒时蔬\n3. 蒸鱼，十分钟\n\n米饭按每人 **100 克** 准备。',
  ],
  [
    'Comparing two flats',
    'Help me compare the two flats from yesterday.',
    '| | North | South |\n|---|---|---|\n| Rent | 980 | 1,120 |\n| Size | 54 m² | 61 m² |\n| To work | 25 min | 12 min |\n\nThe second costs 140 more and saves you about nine hours a month.',
  ],
  [
    'A letter to the landlord',
    'Write to my landlord that the heating is cold again.',
    '> Dear Ms Hale,\n>\n> since Monday the heating has been cold again. Could you send someone this week?\n>\n> Kind regards\n\nShall I make it firmer?',
  ],
  [
    '学习计划',
    '我想三个月内把日语学到能旅行的程度，怎么安排？',
    '每天 **30 分钟** 就够：\n\n- 第一个月：假名和一百个常用词\n- 第二个月：问路、点菜、买票\n- 第三个月：听和说\n\n每周日复习一次。',
  ],
];

/** The exchanges of a conversation that came with this Core: the same at every start, and nowhere stored. */
export function makeUpHistory({ conversationId, createdAt, updatedAt, madeUp = 0 }: Conversation): History {
  const history: History = { messages: [], runs: {} };
  const start = Date.parse(createdAt);
  const step = (Date.parse(updatedAt) - start) / Math.max(1, madeUp);
  const first = topicOf(conversationId);
  for (let at = 0; at < madeUp; at++) {
    const [, question, answer] = TOPICS[(first + at) % TOPICS.length]!;
    const runId = `${conversationId}.run.${at + 1}`;
    const ids = { clientMessageId: `${runId}.question`, assistantMessageId: `${runId}.answer` };
    const asked = iso(start + step * at);
    const answered = iso(start + step * (at + 1));
    history.messages.push(
      {
        messageId: ids.clientMessageId,
        conversationSeq: at * 2 + 1,
        runId,
        role: 'user',
        content: question,
        createdAt: asked,
      },
      {
        messageId: ids.assistantMessageId,
        conversationSeq: at * 2 + 2,
        runId,
        role: 'assistant',
        content: answer,
        createdAt: answered,
      },
    );
    history.runs[runId] = {
      run: {
        runId,
        conversationId,
        ...ids,
        status: 'succeeded',
        createdAt: asked,
        updatedAt: answered,
        lastSeq: 6,
        terminalEventType: 'run_succeeded',
        terminalEventAt: answered,
      },
      routeDecision: {
        decisionId: `${runId}:route`,
        route: 'chat_answer',
        operation: 'chat.answer',
        opensPreview: false,
        requiresSurface: false,
        artifactKind: null,
        model: MODELS[0].modelId,
      },
    };
  }
  return history;
}

const topicOf = (conversationId: string) => Number(conversationId.split('-').at(-1)) % TOPICS.length;

export interface People {
  user: Person;
  admin: Person;
}

export function readPeople(records: Records): People | null {
  const people = records.listed<Person>('people');
  const user = people.get('user');
  const admin = people.get('admin');
  return user && admin ? { user, admin } : null;
}

/** Gives a new Core its two accounts, and the first of them something to look at. */
export function settlePeople(core: Core): People {
  const people = core.records.listed<Person>('people');
  const person = (key: string, of: { email: string; name: string; planId: string; admin?: boolean }) => {
    const found = people.get(key);
    if (found) return found;
    // Made here, so that nobody else on this computer knows it.
    const password = secret('').slice(0, 12);
    const account = core.accounts.create({ ...of, password, madeUp: true });
    if (!of.admin) fill(core, account);
    const made = { userId: account.userId, email: account.email, password };
    people.put(key, made);
    return made;
  };
  return {
    user: person('user', { email: 'mia@veskbrell.test', name: 'Mia', planId: 'pro' }),
    admin: person('admin', { email: 'admin@veskbrell.test', name: 'Ada', planId: 'power', admin: true }),
  };
}

function fill({ accounts, conversations, clock }: Core, { userId }: Account) {
  const now = clock.now();
  const devices = [
    ['iPhone 17', 'veskbrell_ios'],
    ['MacBook Air M4', 'veskbrell_desktop_macos'],
    [null, 'veskbrell_web'],
  ] as const;
  for (const [at, [deviceModel, productForm]] of devices.entries()) {
    accounts.addSession({
      sessionId: hex('psess'),
      userId,
      tokenDigest: hex('unknown'),
      productForm,
      deviceModel,
      createdAt: iso(now - (at + 3) * 9 * DAY),
      lastSeenAt: iso(now - (at + 1) * 7 * HOUR),
      endedWith: null,
    });
  }
  for (let at = 0; at < CONVERSATIONS; at++) {
    const updated = now - HOUR - at * 3 * DAY;
    const exchanges = at === 4 ? LONGEST : 1 + ((at * 7) % 12);
    const conversationId = `conversation-${userId.slice(-8)}-${at}`;
    const [title, , answer] = TOPICS[topicOf(conversationId)]!;
    const round = Math.floor(at / TOPICS.length);
    conversations.put({
      conversationId,
      userId,
      title: at === 4 ? 'Everything about the house' : round > 0 ? `${title} (${round + 1})` : title,
      titleSource: at % 3 === 0 ? 'user' : 'auto',
      projectId: null,
      version: 1,
      createdAt: iso(updated - exchanges * HOUR),
      updatedAt: iso(updated),
      messageCount: exchanges * 2,
      lastMessagePreview: answer.slice(0, 200),
      pinnedAt: at === 2 ? iso(updated) : null,
      lastSeenAt: iso(at === 1 ? updated - DAY : now),
      placement: 'cloud',
      madeUp: exchanges,
    });
  }
}
