import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { readConfirmChoice } from '../../window-contract/requests/window.ts';
import type { AutomationContext } from '../shared/native/automationContext.ts';
import { confirmChoiceOptions } from './confirmChoice.ts';
import { createDestructiveActionConfirmer } from './destructiveActionConfirm.ts';
import { createHeldDeletionConfirmer, type HeldDeletion, heldDeletionDialogOptions } from './heldDeletionConfirm.ts';

function person(response: number | Error, reasons: AutomationContext['reasons'] = []) {
  const log = recordingLog();
  const shown: Electron.MessageBoxOptions[] = [];
  return {
    log,
    shown,
    automation: () => ({ automated: reasons.length > 0, reasons }),
    async showMessageBox(box: Electron.MessageBoxOptions) {
      shown.push(box);
      if (response instanceof Error) throw response;
      return { response };
    },
  };
}

test('only the named button confirms, and nobody but a person is asked', async () => {
  const english = () => 'en-US';
  const outcomes: [number | Error, string][] = [
    [1, 'confirmed'],
    [0, 'cancelled'],
    [2, 'cancelled'],
    [new Error('no display'), 'unavailable'],
  ];
  for (const [response, outcome] of outcomes) {
    const asked = person(response);
    assert.equal(await createDestructiveActionConfirmer(asked, english)('clear_all_data'), outcome);
    const [box] = asked.shown;
    assert.deepEqual([box?.buttons, box?.defaultId, box?.cancelId], [['Cancel', 'Clear data'], 0, 0]);
  }
  const driven = person(1, ['inspector_active', 'node_inspect_flag']);
  assert.equal(await createDestructiveActionConfirmer(driven, english)('uninstall'), 'automation_context');
  const deletion = { count: 1, paths: ['a'], folder: null };
  assert.equal(await createHeldDeletionConfirmer(driven, english)(deletion), 'automation_context');
  assert.deepEqual(driven.shown, []);
  assert.deepEqual(driven.log.lines, [
    'warn: Refused uninstall without a dialog: automation context (inspector_active, node_inspect_flag).',
    'warn: Held deletion confirmation refused without a dialog: automation context (inspector_active, node_inspect_flag).',
  ]);
});

const many = (count: number) => Array.from({ length: count }, (_, at) => `/f${at}`);
const held: [string, Partial<HeldDeletion>, string, string[]][] = [
  ['twenty files', { count: 20, paths: many(20) }, '20', [...many(8).map(path => `• ${path}`), '…and 12 more']],
  ['more than the list', { count: 30, paths: many(5) }, '30', [...many(5).map(path => `• ${path}`), '…and 25 more']],
  ['fewer than the list', { count: 0, paths: many(2) }, '2', ['• /f0', '• /f1']],
  ['a folder', { paths: ['a\nb'], folder: 'Work' }, '1', ['Folder: Work', '', '• a b']],
  ['a long path', { paths: ['x'.repeat(161)] }, '1', [`• ${'x'.repeat(159)}…`]],
];
for (const [name, deletion, count, lines] of held) {
  test(`the box of a held deletion names ${name}`, () => {
    const box = heldDeletionDialogOptions({ count: 1, paths: [], folder: null, ...deletion }, 'en');
    assert.equal(box.message, `Delete the ${count} files the command removed?`);
    assert.deepEqual(box.detail?.split('\n').slice(0, -2), lines);
  });
}

test('a question of the window names its verb, and Return never destroys anything', () => {
  const choice = { message: 'Delete\u0007it?\n', confirmLabel: 'D'.repeat(30), detail: ' ' };
  const boxOf = (asked: object) => confirmChoiceOptions(readConfirmChoice(asked)!, true).box;
  assert.deepEqual(boxOf({ ...choice, destructive: true }), {
    type: 'none',
    message: 'Delete it?',
    buttons: ['D'.repeat(24), '取消'],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  });
  const plain = boxOf({ ...choice, destructive: 'true', cancelLabel: 'Keep' });
  assert.deepEqual([plain.defaultId, plain.cancelId, plain.buttons?.[1]], [0, 1, 'Keep']);
  for (const nothing of [null, [], { message: '\u0001\u0002', confirmLabel: 'Go' }, { message: 'Sure?' }]) {
    assert.equal(readConfirmChoice(nothing), undefined, JSON.stringify(nothing));
  }
});
