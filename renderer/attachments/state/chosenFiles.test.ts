import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LEGACY_ASSISTANT_ATTACHMENT_LIMITS } from '../../../core-adapter/attachments/attachmentLimits.ts';
import { TestClock } from '../../../shared/testClock.ts';
import type { AttachmentUploadOutcome } from '../../../window-contract/requests/attachments.ts';
import { bagNamed } from '../../page/bags.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createFakeKeptValues } from '../../testing/fakeShelf.ts';
import { createChosenFiles } from './chosenFiles.ts';

const MB = 1024 * 1024;
const limits = {
  ...LEGACY_ASSISTANT_ATTACHMENT_LIMITS,
  source: 'core' as const,
  upload: { ttlSeconds: 86_400 },
  video: { maxBytes: MB, mimeTypes: ['video/mp4' as const], partBytes: 33_554_432 as const },
};
const stored = (name: string): AttachmentUploadOutcome => ({
  success: true,
  uploadId: 'u',
  deduplicated: false,
  completedAt: 1,
  attachmentRef: { attachmentId: `id-${name}`, contentHash: 'hash' },
  attachment: { attachmentId: `id-${name}`, contentHash: 'hash', fileName: name, mimeType: '', byteLength: 1 },
});

const C = bagNamed('c');
function ready() {
  const kept = createFakeKeptValues();
  const clock = new TestClock();
  const outcomes: AttachmentUploadOutcome[] = [];
  const fake = createFakeApi({
    'attachment:limits': () => ({ success: true, source: 'core', limits }),
    'attachment:upload': ({ fileName }) => outcomes.shift() ?? stored(fileName),
    'attachment:uploadChunk': () => ({ ok: true }),
    'attachment:cancelUpload': () => ({ success: true }),
  });
  /** Bags whose chat has no conversation yet. */
  const isNew = new Set<string>();
  /** `before` is the page whose drafts this one finds. */
  const open = (before?: ReturnType<typeof createChosenFiles>) => {
    const files = createChosenFiles({
      api: fake.api,
      kept,
      clock,
      holderOf: bag => ({ conversationId: isNew.has(bag) ? null : 'c', bags: [bag] }),
      bagFor: bagNamed,
    });
    files.enter('lena');
    const left = JSON.parse(JSON.stringify(before?.kept(C) ?? [])) as { about: unknown }[];
    files.takeReturned(
      C,
      left.map(({ about }) => about),
    );
    return files;
  };
  const uploads = () => fake.asked.filter(([name]) => name === 'attachment:upload').map(([, asked]) => asked);
  return { open, fake, kept, isNew, outcomes, uploads };
}
const settled = () => new Promise(resolve => setTimeout(resolve, 20));
const small = () => new File(['words'], 'small.txt');
const large = () => new File([new Uint8Array(2 * MB)], 'large.pdf');
const states = (files: ReturnType<typeof createChosenFiles>, bag = C) =>
  files.of(bag).map(({ name, state, trouble }) => [name, state, trouble?.code]);

test('while nobody knows what fits, a large file is not refused for good, and looked at anew once Core answers', async () => {
  const { open, fake } = ready();
  const files = open();
  const answers = fake.answers as Record<string, unknown>;
  const known = answers['attachment:limits'];
  const { upload: _, ...old } = limits;
  answers['attachment:limits'] = () => ({ success: true, source: 'fallback', limits: old });
  await files.add(C, [large(), small(), new File([], 'empty.txt')]);
  assert.deepEqual(states(files), [
    ['large.pdf', 'lost', 'unchecked'],
    ['small.txt', 'here', undefined],
    ['empty.txt', 'unfit', 'empty'],
  ]);
  assert.equal(files.unsettled(C).length, 1, 'no message goes without it');
  answers['attachment:limits'] = known;
  await files.add(C, [large()]);
  assert.deepEqual(
    states(files).map(([name, , code]) => [name, code]),
    [
      ['small.txt', undefined],
      ['large.pdf', undefined],
    ],
  );
});

test('a new page still has the files that Core has, and says of the others that they are missing', async () => {
  const { open } = ready();
  const files = open();
  await files.add(C, [small(), large(), new File([], 'empty.txt')]);
  await settled();
  assert.deepEqual(states(files), [
    ['small.txt', 'here', undefined],
    ['large.pdf', 'stored', undefined],
    ['empty.txt', 'unfit', 'empty'],
  ]);
  const later = open(files);
  assert.deepEqual(states(later), [
    ['small.txt', 'lost', 'lost'],
    ['large.pdf', 'stored', undefined],
  ]);
  for (const isHandedOverFirst of [true, false]) {
    const next = open(isHandedOverFirst ? undefined : files);
    next.takeBack(files.held());
    next.takeReturned(
      C,
      files.kept(C).map(({ about }) => about),
    );
    assert.deepEqual(states(next), [
      ['small.txt', 'here', undefined],
      ['large.pdf', 'stored', undefined],
    ]);
    await settled();
    const { id } = next.of(C)[0]!;
    assert.notEqual(next.contentOf(id), files.contentOf(id), 'what was handed over is let go');
  }
  await later.add(C, [small()]);
  assert.deepEqual(states(later).toSorted(), [
    ['large.pdf', 'stored', undefined],
    ['small.txt', 'here', undefined],
  ]);
});

test('a file goes along as it was when it was added, though it is gone before its message leaves', async () => {
  const { open, isNew } = ready();
  const files = open();
  isNew.add(C);
  const onDisk = [small(), large()];
  await files.add(C, onDisk);
  for (const file of onDisk) {
    const gone = () => Promise.reject(new DOMException('', 'NotReadableError'));
    Object.assign(file, { arrayBuffer: gone, slice: () => ({ arrayBuffer: gone }) });
  }
  isNew.clear();
  await files.bring(C, 'c');
  const [inside, sentBefore] = (await files.given(C)) as { base64?: string; attachmentId?: string }[];
  assert.deepEqual([atob(inside!.base64!), sentBefore!.attachmentId], ['words', 'id-large.pdf']);
});

test('of a file that was added twice, one still goes along when the other is taken away', async () => {
  const files = ready().open();
  for (let times = 0; times < 2; times++) await files.add(C, [new File(['words'], 'small.txt', { lastModified: 1 })]);
  assert.deepEqual(states(files), [
    ['small.txt', 'here', undefined],
    ['small.txt', 'unfit', 'duplicate'],
  ]);
  files.remove(files.of(C)[0]!.id);
  assert.deepEqual(states(files), [['small.txt', 'here', undefined]]);
  files.remove(files.of(C)[0]!.id);
  assert.deepEqual(states(files), []);
});

test('files go to Core before their message, also where the new chat has its conversation only by then', async () => {
  const { open, isNew, outcomes, uploads } = ready();
  const files = open();
  isNew.add(C);
  await files.add(C, [small(), large()]);
  assert.equal(uploads().length, 0, 'a new chat has no conversation to take them');
  isNew.clear();
  const error = { code: 'attachment_upload_network', message: '', retryable: true };
  outcomes.push({ success: false, error });
  await files.bring(C, 'c');
  assert.deepEqual(states(files)[1], ['large.pdf', 'failed', 'attachment_upload_network']);
  assert.equal(await files.given(C), null);
  await files.bring(C, 'c');
  assert.equal((await files.given(C))?.length, 2);
  const [first, second] = uploads() as { uploadKey: string }[];
  assert.equal(first?.uploadKey, second?.uploadKey, 'it goes on where it stopped');
  files.drop(C);
  assert.deepEqual([states(files), files.count(C)], [[], 0]);
});

test('a message waits for a file from the moment that it is given, and a new page knows of it', async () => {
  const { open, fake } = ready();
  const files = open();
  const { promise, resolve } = Promise.withResolvers<void>();
  const { 'attachment:limits': limits } = fake.answers;
  fake.answers['attachment:limits'] = async () => {
    await promise;
    return limits!();
  };
  const file = small();
  const read = Promise.withResolvers<void>();
  const arrayBuffer = async () => {
    await read.promise;
    return new ArrayBuffer(5);
  };
  Object.assign(file, { arrayBuffer });
  const adding = files.add(C, [file]);
  assert.deepEqual([files.count(C), files.isComing(C)], [1, true]);
  assert.deepEqual(states(open(files)), [['small.txt', 'lost', 'lost']]);
  resolve();
  await settled();
  assert.deepEqual([files.isComing(C), files.kept(C).length], [true, 1], 'it is being read');
  read.resolve();
  await adding;
  assert.deepEqual([files.count(C), files.isComing(C)], [1, false]);
  assert.equal(open(files).of(C).length, 1);
});

test('what an earlier version kept by chat lies in the bags of that chat and of its message', () => {
  const { open, kept } = ready();
  const file = { name: 'Plan.pdf', size: 1, mimeType: 'application/pdf', kind: '', isVideo: false };
  kept.write('files.lena', [
    [
      'c',
      [
        { ...file, id: 'one' },
        { ...file, id: 'two', message: 'm' },
      ],
    ],
  ]);
  const files = open();
  const ids = () => [C, bagNamed('m')].map(bag => files.of(bag).map(({ id }) => id));
  assert.deepEqual(ids(), [['one'], ['two']]);
  assert.deepEqual([...open().get().keys()], [], 'from then on they are kept with the drafts');
});

test('a video that was refused goes on once from what Core has of it, and then begins anew', async () => {
  const { open, outcomes, uploads } = ready();
  const files = open();
  const refusal = (code: string): AttachmentUploadOutcome => ({
    success: false,
    error: { code, message: '', retryable: false },
  });
  outcomes.push(refusal('too_busy'), refusal('too_busy'), refusal('attachment_file_changed'));
  await files.add(C, [new File([new Uint8Array(9)], 'film.mp4')]);
  await settled();
  for (let tries = 0; tries < 3; tries++) {
    files.retry(files.of(C)[0]!.id);
    await settled();
  }
  const keys = (uploads() as { uploadKey: string }[]).map(({ uploadKey }) => uploadKey);
  assert.deepEqual(
    keys.map(key => keys.indexOf(key)),
    [0, 0, 2, 3],
  );
  assert.deepEqual(states(files), [['film.mp4', 'stored', undefined]]);
});

test('a video that a page has lost goes on from what Core has of it, once the same file is added again', async () => {
  const { open, outcomes, uploads } = ready();
  const film = (lastModified: number) => new File([new Uint8Array(9)], 'film.mp4', { lastModified });
  const error = { code: 'attachment_upload_network', message: '', retryable: true };
  outcomes.push({ success: false, error }, { success: false, error });
  let files: ReturnType<typeof createChosenFiles> | undefined;
  for (const written of [1, 1, 2]) {
    files = open(files);
    await files.add(C, [film(written)]);
    await settled();
    assert.equal(files.count(C), 1);
  }
  const keys = (uploads() as { uploadKey: string }[]).map(({ uploadKey }) => uploadKey);
  assert.deepEqual(
    keys.map(key => keys.indexOf(key)),
    [0, 0, 2],
    'not one that was written since',
  );
});
