import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

test('a message lets a command run in a bound folder, whose changes are shown and undone', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');

  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  writeFileSync(join(folder, 'a.txt'), 'old\n');
  await electron.answerOpenDialog([folder]);
  const bound = await page.evaluate(() => veskBrell.localRunner.bindFolder());
  assert.ok(bound.ok, JSON.stringify(bound));
  const { rootId, projectId, attached, coreRegistration } = bound.value.binding;
  assert.deepEqual([attached, coreRegistration.state], [true, 'registered']);

  const sent = await page.evaluate(async project => {
    const conversation = await veskBrell.conversation.create('Site', project);
    if (!('id' in conversation)) return conversation;
    return veskBrell.chat.send('Run `echo new > a.txt`', String(conversation.id), [], { projectId: project });
  }, projectId ?? '');
  assert.equal(sent.success, true, JSON.stringify(sent));
  await page.waitFor(async root => {
    const runs = await veskBrell.localRunner.listAgentRuns(root);
    return runs.ok && runs.value.some(run => run.state === 'completed');
  }, rootId);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'new\n');
  const undone = await page.evaluate(async root => {
    const changes = await veskBrell.localRunner.listChanges(root);
    const run = changes.ok ? changes.value[0]?.runId : '';
    return veskBrell.localRunner.revert(root, run ?? '', null);
  }, rootId);
  assert.ok(undone.ok);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'old\n');
});
