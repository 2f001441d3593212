import assert from 'node:assert/strict';
import test from 'node:test';
import { documentTrouble, troubleText } from './attachmentWords.ts';

test('of a document that stays on this computer nobody hears that its upload failed', () => {
  const said = ['runner_not_ready', 'local_command_limit', 'anything_new'].map(code => documentTrouble(code));
  assert.deepEqual(said, [
    { zh: '这台电脑暂时无法读取文档', en: 'This computer can’t read documents right now' },
    { zh: '文档太多：请先移除一些', en: 'Too many documents: remove some first' },
    { zh: '没有添加，请重试', en: 'It wasn’t added: try again' },
  ]);
});

test('a code is never shown in the place of words', () => {
  const failed = { zh: '没有上传成功，请重试', en: 'Upload failed: try again' };
  assert.deepEqual(troubleText({ code: 'http_503', message: 'http_503' }), failed);
});
