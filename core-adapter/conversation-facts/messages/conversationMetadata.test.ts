import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  delegatingVeskOf,
  parseConversationCreatedBy,
  parseConversationVeskDispatch,
  projectConversationSummary,
  projectConversationViewState,
} from './conversationMetadata.ts';

const at = (day: number) => `2026-01-0${day}T08:00:00Z`;
const ms = (day: number) => Date.parse(at(day));
const veskId = `personal_agent_${'a'.repeat(32)}`;
const bare = {
  id: 'c',
  label: 'New conversation',
  titleSource: null,
  projectId: null,
  createdAt: 0,
  updatedAt: 0,
  messageCount: 0,
  messageCountKnown: false,
};

const summaries: [name: string, record: unknown, summary: object | null][] = [
  ['nothing but its id', { conversationId: 'c' }, bare],
  ['no id', { metadata: { conversationId: 'c' } }, null],
  ['the metadata of another', { conversationId: 'c', metadata: { conversationId: 'd' } }, null],
  ['no metadata', { conversationId: 'c', title: 'T', metadata: null }, bare],
  [
    'facts in both places',
    {
      conversationId: 'c',
      createdAt: at(1),
      updatedAt: at(2),
      messageCount: 0,
      lastMessagePreview: '',
      createdBy: { kind: 'system' },
      veskDispatch: { kind: 'vesk', state: 'lost' },
      pinned: true,
      unread: true,
      metadata: {
        title: ' T ',
        titleSource: 'user',
        version: 3,
        projectId: 'p',
        createdAt: '',
        updatedAt: at(3),
        messageCount: 9,
        createdBy: { kind: 'user' },
        veskDispatch: { kind: 'vesk', state: 'done' },
        pinned: false,
        lastSeenAt: at(4),
      },
    },
    {
      id: 'c',
      label: ' T ',
      titleSource: 'user',
      metadataVersion: 3,
      projectId: 'p',
      createdAt: ms(1),
      updatedAt: ms(3),
      messageCount: 0,
      messageCountKnown: true,
      lastMessage: '',
      createdBy: { kind: 'system' },
      veskDispatch: {
        veskId: null,
        veskName: null,
        veskDeleted: false,
        delegationId: null,
        state: 'done',
        dispatchedAt: 0,
      },
      lastSeenAt: ms(4),
      unread: true,
    },
  ],
  [
    'times and counts that do not read',
    { conversationId: 'c', createdAt: at(1), updatedAt: 'today', messageCount: 1.5, version: -1, titleSource: 'x' },
    { ...bare, createdAt: ms(1), updatedAt: ms(1) },
  ],
  ['a title made by Core', { conversationId: 'c', title: 7, autoTitle: { value: 'T' } }, { ...bare, label: 'T' }],
  ['a blank title', { conversationId: 'c', title: ' ', autoTitle: { value: 'T' } }, bare],
  [
    'a count in the metadata',
    { conversationId: 'c', metadata: { messageCount: 2 } },
    { ...bare, messageCount: 2, messageCountKnown: true },
  ],
];
for (const [name, record, summary] of summaries) {
  test(`a conversation with ${name}`, () => assert.deepEqual(projectConversationSummary(record), summary));
}

test('who began a conversation is told unless it was the user', () => {
  const cases: [sent: unknown, read: object | undefined][] = [
    [{ kind: 'system', veskName: ' ', veskId: 'x', veskDeleted: 1 }, { kind: 'system' }],
    [
      { kind: 'vesk', veskId, veskName: null, veskDeleted: false },
      { kind: 'vesk', veskId, veskName: null, veskDeleted: false },
    ],
    [{ kind: `k${'_'.repeat(63)}`, veskName: 'n'.repeat(65) }, { kind: `k${'_'.repeat(63)}` }],
    [{ kind: `k${'_'.repeat(64)}` }, undefined],
    [{ kind: 'Vesk' }, undefined],
    [{ kind: 'user' }, undefined],
    ['vesk', undefined],
  ];
  for (const [sent, read] of cases) assert.deepEqual(parseConversationCreatedBy(sent), read, JSON.stringify(sent));

  assert.deepEqual(delegatingVeskOf({ kind: 'vesk', veskId, veskName: ' Ada ' }), {
    veskId,
    veskName: 'Ada',
    deleted: false,
  });
  assert.deepEqual(delegatingVeskOf({ kind: 'vesk', veskName: 'Ada', veskDeleted: true }), {
    veskId: null,
    veskName: null,
    deleted: true,
  });
  assert.equal(delegatingVeskOf({ kind: 'system' }), null);
  assert.equal(delegatingVeskOf(undefined), null);
});

test('a dispatch says nothing of an agent that was deleted', () => {
  const delegationId = `vx_${'0'.repeat(24)}`;
  const sent = { kind: 'vesk', state: 'running', veskId, veskName: ' Ada ', delegationId, dispatchedAt: at(1) };
  const read = { veskId, veskName: 'Ada', veskDeleted: false, delegationId, state: 'running', dispatchedAt: ms(1) };
  const cases: [more: object, read: object | undefined][] = [
    [{}, read],
    [{ veskDeleted: true }, { ...read, veskId: null, veskName: null, veskDeleted: true }],
    [
      { veskName: ` ${'n'.repeat(64)}`, delegationId: `vx_${'A'.repeat(24)}` },
      { ...read, veskName: null, delegationId: null },
    ],
    [
      { delegationId: delegationId.slice(1), dispatchedAt: 'x' },
      { ...read, delegationId: null, dispatchedAt: 0 },
    ],
    [{ state: 'sleeping' }, undefined],
    [{ kind: 'user' }, undefined],
  ];
  for (const [more, expected] of cases)
    assert.deepEqual(parseConversationVeskDispatch({ ...sent, ...more }), expected, JSON.stringify(more));
});

test('the first source that speaks of a fact decides it', () => {
  const cases: [sources: unknown[], view: object][] = [
    [[{ pinned: null }, { pinned: true }], {}],
    [[null, { pinned: true, pinnedAt: 'x', unread: 1 }], { pinned: true }],
    [[{ pinned: true }, { pinnedAt: at(1) }], { pinned: true, pinnedAt: ms(1) }],
    [[{ pinned: false, pinnedAt: at(1), lastSeenAt: at(2) }], { lastSeenAt: ms(2) }],
  ];
  for (const [sources, view] of cases)
    assert.deepEqual(projectConversationViewState(...sources), view, JSON.stringify(sources));
});
