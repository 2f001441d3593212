import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssistantRunMediaOutputFact as read } from './mediaOutput.ts';

const input = { attachmentId: `assistant_attachment_${'0'.repeat(32)}`, name: 'in.mov' };
const output = (mime: string, digit = '1') => ({
  name: `out.${mime.split('/')[1]}`,
  attachmentId: `assistant_attachment_${digit.repeat(32)}`,
  sha256: 'a'.repeat(64),
  bytes: 20 * 1024 * 1024,
  mime,
});
const notKept = [{ name: 'big.mp4', bytes: 0, reason: 'too_large' }];
const facts = [
  {
    name: null,
    durationSec: 1.5,
    container: 'mov,mp4,m4a',
    width: 640,
    height: null,
    streams: [{ type: 'video', codec: 'h264' }],
  },
];
const nothing = { v: 1, operation: null, input: null, outputs: [], notKept: [], facts: [] };
const probe = { ...nothing, tool: 'media.probe', executionMode: 'runner', input, facts };
const mp4 = [output('video/mp4')];
const convert = { ...probe, tool: 'media.convert', operation: 'trim', outputs: mp4 };
const skill = { ...nothing, tool: 'skill.run', executionMode: 'cloud_task', outputs: mp4, notKept };
const png = [output('image/png')];
const transform = {
  ...convert,
  tool: 'image.transform',
  executionMode: 'core_sandbox',
  operation: 'transform',
  outputs: png,
};
const edit = { ...transform, tool: 'image.edit', executionMode: 'image_model', operation: 'upscale' };

test('a fact about media reads whole or not at all', () => {
  for (const fact of [probe, convert, skill, transform, edit]) assert.deepEqual(read(fact), fact, JSON.stringify(fact));
  const refused: object[] = [
    { ...probe, later: 1 },
    { ...probe, input: null },
    { ...probe, outputs: mp4 },
    { ...probe, notKept },
    { ...probe, facts: [{ ...facts[0], durationSec: -1 }] },
    { ...probe, executionMode: 'core_sandbox' },
    { ...convert, outputs: [...mp4, output('video/mp4', '2')] },
    { ...convert, operation: 'upscale' },
    { ...convert, outputs: [{ ...mp4[0], bytes: 20 * 1024 * 1024 + 1 }] },
    { ...convert, outputs: [{ ...mp4[0], name: 'a/b.mp4' }] },
    { ...skill, input },
    { ...skill, outputs: [...mp4, ...mp4] },
    { ...skill, executionMode: 'image_model' },
    { ...transform, outputs: [output('image/webp')] },
    { ...transform, operation: 'edit' },
    { ...transform, executionMode: 'image_model' },
    { ...edit, executionMode: 'cloud_task' },
  ];
  for (const fact of refused) assert.equal(read(fact), null, JSON.stringify(fact));
});
