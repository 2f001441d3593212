import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AssistantAttachmentLimits,
  assistantAttachmentReadCeilingBytes,
  assistantAttachmentSizeClassFor,
  formatAttachmentMegabytes,
  isLegacyAttachmentLimitsStatus,
  LEGACY_ASSISTANT_ATTACHMENT_LIMITS,
  readAssistantAttachmentLimits,
} from './attachmentLimits.ts';
import { planAssistantAttachmentAdd, preflightAssistantAttachment } from './attachmentPreflight.ts';

const MB = 1024 * 1024;
const sizeClass = (mimeTypes: unknown[], maxBytes: unknown = 50 * MB) => ({ maxBytes, mimeTypes });
const classes = {
  document: sizeClass(['application/pdf', 'application/msword']),
  text: sizeClass(['text/plain', 'application/x-subrip'], 10 * MB),
  image: sizeClass(['image/png', 'image/gif'], 20 * MB),
  audio: sizeClass(['audio/wav']),
};
const video = { maxBytes: 512 * MB, mimeTypes: ['video/mp4', 'video/quicktime', 'video/new'], partBytes: 32 * MB };
const read = {
  textMaxCharsPerFile: 1,
  textMaxCharsPerMessage: 2,
  officeExtractMaxBytes: 3,
  pdfWholeFileMaxBytes: 4,
  pdfWholeFileMaxPages: 5,
  imageMaxBytes: 6,
};
const kinds = ['user_file_attachment'];
const upload = { path: '/v1/chat/attachment-uploads', ttlSeconds: 3_600, kinds };
const published = {
  version: 1,
  classes,
  upload,
  read,
  inline: { fileMaxBytes: MB, markdownMaxBytes: MB, audioMaxBytes: MB },
  perMessage: { maxFiles: 3, maxTotalBytes: 100, maxReferences: 32 },
};
const withVideo = {
  ...published,
  classes: { ...classes, video },
  upload: { ...upload, kinds: [...kinds, 'user_video_attachment'] },
};
const limits = readAssistantAttachmentLimits(published)!;

test('limits that keep to the contract', () => {
  assert.deepEqual(limits, {
    source: 'core',
    classes,
    inline: published.inline,
    perMessage: published.perMessage,
    read,
    video: null,
    upload: { ttlSeconds: 3_600 },
  });
  assert.deepEqual(readAssistantAttachmentLimits({ ok: true, limits: { ...published, extra: 1 } }), limits);
  assert.deepEqual(readAssistantAttachmentLimits(withVideo)?.video, {
    ...video,
    mimeTypes: ['video/mp4', 'video/quicktime'],
  });
  const alone: [object, 'read' | 'video'][] = [
    [{ read: { ...read, imageMaxBytes: 0 } }, 'read'],
    [{ classes: withVideo.classes }, 'video'],
    [{ ...withVideo, classes: { ...classes, video: { ...video, partBytes: 16 * MB } } }, 'video'],
    [{ ...withVideo, classes: { ...classes, video: { ...video, more: 1 } } }, 'video'],
    [{ ...withVideo, classes: { ...classes, video: { ...video, mimeTypes: ['video/avi'] } } }, 'video'],
  ];
  for (const [of, part] of alone)
    assert.equal(readAssistantAttachmentLimits({ ...published, ...of })?.[part], null, JSON.stringify(of));

  const types = Array.from({ length: 97 }, (_, at) => `text/${at}`);
  const text = (mimeTypes: unknown[]) => ({ ...published, classes: { ...classes, text: sizeClass(mimeTypes) } });
  assert.equal(readAssistantAttachmentLimits(text([1, ...types.slice(1), 2]))?.classes.text.mimeTypes.length, 96);
  const { audio: _, ...withoutAudio } = classes;
  for (const refused of [
    text(types),
    text([1, '']),
    { ...published, version: '1' },
    { ...published, version: 2 },
    { ...published, classes: withoutAudio },
    { ...published, classes: { ...classes, text: sizeClass(['text/plain'], 2 ** 31) } },
    { ...published, upload: { ...upload, path: '/api/chat/attachment-uploads' } },
    { ...published, upload: { ...upload, kinds: ['user_video_attachment'] } },
    { ...published, perMessage: { ...published.perMessage, maxReferences: 33 } },
    null,
  ]) {
    assert.equal(readAssistantAttachmentLimits(refused), null, JSON.stringify(refused));
  }
  assert.deepEqual([404, 405, 501, 500, 403].map(isLegacyAttachmentLimitsStatus), [true, true, true, false, false]);
});

test('how a picked file reaches Core', () => {
  const legacy = LEGACY_ASSISTANT_ATTACHMENT_LIMITS;
  const videos = readAssistantAttachmentLimits(withVideo)!;
  const cases: [AssistantAttachmentLimits, name: string, declared: string, size: unknown, answer: string][] = [
    [limits, 'a.pdf', '', MB, 'application/pdf document inline'],
    [limits, 'a.pdf', '', MB + 1, 'application/pdf document upload'],
    [limits, 'a.pdf', '', 50 * MB + 1, `too_large document ${50 * MB}`],
    [limits, 'a.pdf', '', 0, 'empty document'],
    [limits, 'a.pdf', '', 'x', 'empty document'],
    [legacy, 'a.pdf', '', 2 * MB, `too_large document ${legacy.inline.fileMaxBytes}`],
    [legacy, 'a.pdf', '', 5, 'application/pdf document inline'],
    [limits, 'a.doc', '', 5, 'application/msword document upload'],
    [limits, 'a.xls', '', 0, 'unsupported_type'],
    [legacy, 'a.doc', '', 5, 'unsupported_type'],
    // Core converts these where it says so; else they are text, or nothing.
    [limits, 'a.srt', '', 5, 'application/x-subrip text upload'],
    [limits, 'a.vtt', '', 5, 'text/plain text inline'],
    [limits, 'a.gif', 'image/gif', 5, 'image/gif image upload'],
    [limits, 'a.heic', '', 5, 'unsupported_type'],
    [legacy, 'a.srt', '', 5, 'text/plain text inline'],
    [limits, 'a.mov', '', 5, 'unsupported_type'],
    [limits, 'a.xyz', 'application/xyz', 0, 'unsupported_type'],
    [videos, 'a.mov', '', 600, 'video/quicktime video upload'],
    [videos, 'a.mov', 'video/mp4', 0, 'empty video'],
    [videos, 'a.mkv', '', 5, 'unsupported_type'],
  ];
  for (const [of, name, mimeType, size, answer] of cases) {
    const found = preflightAssistantAttachment({ name, mimeType, size }, of);
    const said = found.ok
      ? [found.mimeType, found.sizeClass, found.transport]
      : [found.code, 'sizeClass' in found && found.sizeClass, 'maxBytes' in found && found.maxBytes];
    assert.equal(said.filter(Boolean).join(' '), answer, name);
    if (found.ok) assert.equal(found.kind, `user_${found.sizeClass === 'video' ? 'video' : 'file'}_attachment`);
  }
});

test('which new files fit beside those that are there', () => {
  const file = (dedupKey: string, size: number, video = false) => ({ dedupKey, size, video });
  const plan = (...candidates: ReturnType<typeof file>[]) => {
    const { accepted, rejected } = planAssistantAttachmentAdd([file('a', 60)], candidates, limits);
    return [
      ...accepted.map(it => it.dedupKey),
      ...rejected.map(it => [it.dedupKey, it.code, it.actual, it.maximum].join(' ')),
    ];
  };
  assert.deepEqual(plan(file('b', 30), file('c', 11), file('d', 10)), ['b', 'd', 'c total_too_large 101 100']);
  assert.deepEqual(plan(file('b', 40), file('b', 1), file('v', 2 ** 30, true), file('e', 0)), [
    ...['b', 'v', 'b duplicate 2 3', 'e too_many 4 3'],
  ]);
  assert.deepEqual(plan(file('', 1), file('', 1), file('a', 1)), ['', '', 'a duplicate 3 3']);
});

test('classes, reading ceilings and sizes in words', () => {
  const cases: [kind: string, mimeType: string, found: string | null][] = [
    ['user_video_attachment', 'video/mp4', 'video'],
    ['user_video_attachment', 'image/png', null],
    ['user_markdown_attachment', 'text/markdown', 'text'],
    ['user_file_attachment', 'text/markdown', null],
    ['user_audio_attachment', 'audio/webm', 'audio'],
    ['user_file_attachment', 'audio/webm', null],
    ['user_file_attachment', 'image/webp', 'image'],
    ['other', 'image/webp', null],
  ];
  for (const [kind, type, found] of cases)
    assert.equal(assistantAttachmentSizeClassFor(kind, type), found, JSON.stringify(kind));
  const types = ['application/pdf', 'image/tiff', 'text/plain', 'application/zip'];
  assert.deepEqual(
    types.map(type => assistantAttachmentReadCeilingBytes(type, limits)),
    [4, 6, 1, null],
  );
  assert.deepEqual([MB, -5, 'x', 1.55 * MB].map(formatAttachmentMegabytes), ['1.0 MB', '0.0 MB', '0.0 MB', '1.6 MB']);
});
