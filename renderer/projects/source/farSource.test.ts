import assert from 'node:assert/strict';
import test from 'node:test';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { farSource } from './farSource.ts';

test('the files of another computer are read through Core, and written only as they were read', async () => {
  const bindingId = `workspace_binding_${'a'.repeat(32)}`;
  const revision = 'b'.repeat(64);
  const file = { size: 3, revision, mediaType: 'text/plain' };
  const asked: unknown[] = [];
  const answers = new Map<string, object>([
    [localRunnerRoutes.files.path({ bindingId, path: '' }), { path: '', entries: [{ path: 'a.txt', type: 'file' }] }],
    [
      localRunnerRoutes.fileContent.path({ bindingId, path: 'a.txt' }),
      { ...file, path: 'a.txt', content: 'aGkh', encoding: 'base64' },
    ],
    [
      localRunnerRoutes.fileContent.path({ bindingId, path: 'b.bin' }),
      { ...file, path: 'b.bin', content: '/w==', encoding: 'base64' },
    ],
    [localRunnerRoutes.fileWrite.path({ bindingId }), { path: 'a.txt', revision, bytes: 3, changeId: null }],
  ]);
  const { api } = createFakeApi({
    'core:localRunnerRelayRequest': (path, options) => {
      if (options) asked.push(options);
      const payload = answers.get(path);
      return payload ? { success: true, payload } : { success: false, status: 503, code: 'device_offline' };
    },
  });
  const source = farSource(api.core, { bindingId, name: 'Site' });
  const top = await source.list('');
  assert.ok('entries' in top && top.entries[0]?.name === 'a.txt');
  const read = await source.read('a.txt', 'utf8');
  assert.ok('content' in read && read.content === 'hi!');
  assert.deepEqual(await source.read('b.bin', 'utf8'), { success: false, code: 'file_binary' });
  assert.deepEqual(await source.viewed('a.txt'), {
    kind: 'inline',
    base64: 'aGkh',
    label: 'a.txt',
    declared: null,
  });
  let told = 0;
  source.onChanged(() => told++);
  await source.write?.(read, 'ho!');
  assert.deepEqual(
    [told, asked],
    [1, [{ method: 'POST', body: { path: 'a.txt', content: 'ho!', expectedRevision: revision } }]],
  );
  assert.equal('code' in (await source.list('gone')) && told, 1);
});

test('a file of another computer that was changed meanwhile stays, unless it holds what was to be saved', async () => {
  const bindingId = `workspace_binding_${'a'.repeat(32)}`;
  const file = { path: 'a.txt', size: 6, revision: 'b'.repeat(64), encoding: 'base64', content: '77u/aGkh' };
  const { api } = createFakeApi({
    'core:localRunnerRelayRequest': (_path, options) =>
      options
        ? { success: false, status: 409, payload: { ok: false, code: 'revision_conflict', message: 'It changed.' } }
        : { success: true, payload: file },
  });
  const { write, ...source } = farSource(api.core, { bindingId, name: 'Site' });
  const save = async (text: string) => write!.call(source, { path: 'a.txt', revision: 'c'.repeat(64) }, text);
  const answers = [await save('ho!'), await save('\ufeffhi!')].map(answer => JSON.stringify(answer));
  assert.match(answers[0]!, /"code":"revision_conflict"/);
  assert.doesNotMatch(answers[1]!, /"success":false/);
});
