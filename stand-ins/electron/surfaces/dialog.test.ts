import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { control } from '../control.ts';
import { dialog } from './dialog.ts';

afterEach(() => control.reset());

const box = { message: 'Delete it?', buttons: ['Delete', 'Keep'], cancelId: 1 };

test('a message box gives the answer of the test, else its cancel button', async () => {
  control.answerMessageBox('Delete', { checked: true });
  const asked = { ...box, checkboxLabel: 'Always' };
  assert.deepEqual(await dialog.showMessageBox(asked), { response: 0, checkboxChecked: true });
  assert.deepEqual(await dialog.showMessageBox(asked), { response: 1, checkboxChecked: false });
  const { cancelId: _, ...unnamed } = box;
  assert.equal((await dialog.showMessageBox({ ...unnamed, buttons: ['Yes', 'No'] })).response, 1);
  assert.equal((await dialog.showMessageBox({ message: 'Done' })).response, 0);
  const [first] = control.calls('dialog.showMessageBox');
  assert.deepEqual(first?.args, [null, asked]);
});

test('an abort closes the box with its cancel button, before and while it is open', async () => {
  assert.equal((await dialog.showMessageBox({ ...box, signal: AbortSignal.abort() })).response, 1);
  control.set({ keepQuestionsOpen: true });
  const abort = new AbortController();
  const open = dialog.showMessageBox({ ...box, signal: abort.signal });
  setImmediate(() => abort.abort());
  assert.equal((await open).response, 1);
});

test('an open box takes the answer that comes later', async () => {
  control.set({ keepQuestionsOpen: true });
  const open = dialog.showMessageBox(box);
  control.answerMessageBox(0);
  assert.equal((await open).response, 0);
});

test('a box on a disabled window never settles', async () => {
  control.answerMessageBox('Delete');
  const disabled = { id: 7, isEnabled: () => false };
  const outcome = dialog.showMessageBox(disabled, box).then(() => 'settled');
  assert.equal(await Promise.race([outcome, new Promise(resolve => setTimeout(resolve, 30, 'open'))]), 'open');
});

test('file dialogs give the chosen paths, else they are cancelled', async () => {
  control.answerOpenDialog(['/a', '/b']);
  control.answerSaveDialog('/c.txt');
  assert.deepEqual(await dialog.showOpenDialog({}), { canceled: false, filePaths: ['/a', '/b'] });
  assert.deepEqual(await dialog.showOpenDialog({}), { canceled: true, filePaths: [] });
  assert.deepEqual(await dialog.showSaveDialog({}), { canceled: false, filePath: '/c.txt' });
  assert.deepEqual(await dialog.showSaveDialog({}), { canceled: true, filePath: '' });
});
