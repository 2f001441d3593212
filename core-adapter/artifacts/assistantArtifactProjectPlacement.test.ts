import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDurableEvent } from '../run-stream/state/assistantRunEventReader.ts';
import { runEvent } from '../run-stream/testing/runState.ts';
import {
  assistantArtifactProjectPlacementLabel as labelOf,
  parseAssistantArtifactProjectPlacement as read,
  restoreConversationMessageProjectPlacements,
  withholdContentDoneProjectPlacement,
  withholdConversationMessageProjectPlacements,
} from './assistantArtifactProjectPlacement.ts';

const digits = '0'.repeat(32);
const checkpointId = `workspace_checkpoint_${digits}`;
const unbound = {
  projectId: null,
  state: 'not_bound',
  inProject: false,
  checkpointId: null,
  filesAuthority: null,
  localFolderWritten: null,
  keptReason: null,
};
const inCore = { ...unbound, projectId: `workspace_project_${digits}`, state: 'not_written', filesAuthority: 'core' };
const onDevice = { ...inCore, filesAuthority: 'device', localFolderWritten: false };
const written = { ...inCore, state: 'written', checkpointId, inProject: true };

test('a placement reads when its facts agree', () => {
  const table: [object, string][] = [
    [unbound, 'none'],
    [inCore, 'not_written'],
    [onDevice, 'not_written'],
    [written, 'in_project'],
    [{ ...onDevice, state: 'written', localFolderWritten: true, inProject: true }, 'in_folder'],
    [{ ...onDevice, state: 'written', checkpointId }, 'cloud_copy_only'],
  ];
  for (const [placement, label] of table) {
    assert.deepEqual(read({ ...placement, later: 1 }), placement, JSON.stringify(placement));
    assert.equal(labelOf(read(placement)), label);
  }
  assert.equal(labelOf(null), 'none');

  const { keptReason: _, ...short } = unbound;
  const refused = [
    null,
    short,
    { ...unbound, projectId: inCore.projectId },
    { ...inCore, filesAuthority: null },
    { ...inCore, checkpointId },
    { ...written, checkpointId: null },
    { ...written, inProject: false },
    { ...onDevice, localFolderWritten: null },
    { ...onDevice, state: 'written', checkpointId, inProject: true },
    { ...written, nextActions: ['retry'] },
    { ...inCore, nextActions: [] },
    { ...inCore, nextActions: Array(9).fill('retry') },
    { ...inCore, nextActions: ['not safe'] },
  ];
  for (const placement of refused) assert.equal(read(placement), null, JSON.stringify(placement));

  assert.deepEqual(read({ ...inCore, nextActions: ['retry', 'dance', 'retry'] })?.nextActions, ['retry']);
  assert.deepEqual(read({ ...inCore, nextActions: ['dance'] }), inCore);
});

test('a finished reply brings its placement past the pinned reading', () => {
  const done = (more: object) => runEvent(5, 'assistant_content_done', { content: 'Hi', ...more });
  const plain = done({});
  assert.equal(withholdContentDoneProjectPlacement(plain).event, plain);
  const both = done({ projectPlacement: written });
  assert.deepEqual(withholdContentDoneProjectPlacement(both), { event: plain, projectPlacement: written });
  assert.deepEqual(withholdContentDoneProjectPlacement(done({ projectPlacement: 7 })), { event: plain });
  assert.deepEqual(parseDurableEvent(both), both);
});

test('the messages of a conversation get their placements back', () => {
  const message = (messageId: unknown, role = 'assistant') => ({ messageId, role, content: 'Hi' });
  const placed = (messageId: unknown, projectPlacement: unknown, role?: string) => ({
    ...message(messageId, role),
    projectPlacement,
  });
  const messages = [
    placed('m1', written),
    message('m2'),
    placed('u1', written, 'user'),
    placed('m3', 7),
    placed(7, written),
  ];
  const { body, placementsByMessageId, dropped } = withholdConversationMessageProjectPlacements({ messages, more: 1 });
  const rest = [message('m1'), message('m2'), message('u1', 'user'), message('m3'), message(7)];
  assert.deepEqual([body, dropped], [{ messages: rest, more: 1 }, 3]);
  const parsed = [{ messageId: 'm1' }, { messageId: 'm2' }];
  assert.deepEqual(restoreConversationMessageProjectPlacements(parsed, placementsByMessageId), [
    { messageId: 'm1', projectPlacement: written },
    { messageId: 'm2' },
  ]);
});
