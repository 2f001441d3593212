/** A run of the agent kernel whose tools make a small picture and a short sound, and one file that is too large. */
import { createHash } from 'node:crypto';
import { ASSISTANT_MEDIA_OUTPUT_MAX_BYTES } from '../../../core-contracts/attachments/mediaOutput.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { call } from './kernelScript.ts';
import { hillsPng } from './pictureScript.ts';
import { KERNEL, opening, reply, type Script, type Steps, type Turn, type WrittenFile } from './script.ts';
import { melodyWav } from './soundScript.ts';

const written = (turn: Turn, name: string, mime: string, bytes: Buffer): WrittenFile => ({
  name,
  mime,
  bytes,
  attachmentId: turn.id('assistant_attachment', name),
});
const output = ({ name, attachmentId, mime, bytes }: WrittenFile) => ({
  name,
  attachmentId,
  mime,
  bytes: bytes.length,
  sha256: createHash('sha256').update(bytes).digest('hex'),
});
function* writes(file: WrittenFile): Steps {
  yield { attaches: file };
}
const fact = (tool: string, facts: JsonRecord) => ({
  v: 1,
  tool,
  executionMode: 'cloud_task',
  operation: null,
  input: null,
  outputs: [],
  notKept: [],
  facts: [],
  ...facts,
});

export const media: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const input = (name: string) => ({ attachmentId: turn.id('assistant_attachment', name), name });
  const picture = written(turn, 'hills-small.png', 'image/png', hillsPng(600, 400));
  const sound = written(turn, 'melody.wav', 'audio/wav', melodyWav());
  yield* opening(turn, KERNEL);
  yield* call(turn, 'image.transform', {
    title: { en: 'Make the picture smaller', zh: '缩小图片' },
    arguments: { width: 600 },
    meanwhile: () => writes(picture),
    result: {
      media: fact('image.transform', {
        operation: 'transform',
        input: input('hills.png'),
        outputs: [output(picture)],
        facts: [{ name: picture.name, durationSec: null, container: 'png', width: 600, height: 400, streams: [] }],
      }),
    },
  });
  yield* call(turn, 'media.convert', {
    title: { en: 'Take the sound out of the film', zh: '从影片中提取声音' },
    arguments: { operation: 'extract_audio' },
    meanwhile: () => writes(sound),
    result: {
      media: fact('media.convert', {
        operation: 'extract_audio',
        input: input('film.mp4'),
        outputs: [output(sound)],
        facts: [
          {
            name: sound.name,
            durationSec: 6.4,
            container: 'wav',
            width: null,
            height: null,
            streams: [{ type: 'audio', codec: 'pcm_s16le' }],
          },
        ],
      }),
    },
  });
  yield* call(turn, 'skill.run', {
    title: { en: 'Put the film together', zh: '合成影片' },
    arguments: { skill: 'film-maker' },
    result: {
      media: fact('skill.run', {
        notKept: [{ name: 'film-4k.mp4', bytes: 3 * ASSISTANT_MEDIA_OUTPUT_MAX_BYTES, reason: 'too_large' }],
      }),
    },
  });
  yield* reply(say('The small picture and the sound are ready.', '小图和声音都做好了。'));
};
