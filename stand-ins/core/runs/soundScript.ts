/** A melody as an answer. */
import { opening, reply, type Script } from './script.ts';

const RATE = 16_000;
const NOTE_SECONDS = 0.4;
/** In steps above the low A. */
const MELODY = [3, 7, 10, 15, 10, 7, 3, 5, 8, 12, 17, 12, 8, 5, 3, 3];

/** As a WAV file, one channel of 16 bits. */
export function melodyWav(notes: readonly number[] = MELODY): Buffer {
  const perNote = Math.round(RATE * NOTE_SECONDS);
  const file = Buffer.alloc(44 + notes.length * perNote * 2);
  file.write('RIFF', 0, 'latin1');
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8, 'latin1');
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36, 'latin1');
  file.writeUInt32LE(file.length - 44, 40);
  for (const [at, note] of notes.entries()) {
    const pitch = 220 * 2 ** (note / 12);
    for (let sample = 0; sample < perNote; sample++) {
      const fade = Math.min(1, sample / 200) * (1 - sample / perNote);
      const level = Math.sin((2 * Math.PI * pitch * sample) / RATE) * fade * 9_000;
      file.writeInt16LE(Math.round(level), 44 + (at * perNote + sample) * 2);
    }
  }
  return file;
}

export const soundScript: Script = function* (turn) {
  const version = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
  const title = turn.chinese ? '一段旋律' : 'A short melody';
  const content = melodyWav().toString('latin1');
  yield* opening(turn);
  yield { pauseMs: 300 };
  yield {
    commits: {
      ...version,
      title,
      artifactKind: 'audio',
      files: [{ filePath: 'melody.wav', mimeType: 'audio/wav', content }],
    },
  };
  yield* reply(turn.chinese ? '听听这段旋律。' : 'Listen: a melody of sixteen notes.');
};
