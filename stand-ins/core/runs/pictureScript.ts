/** A picture as an answer: some hills in the evening, made here since nothing can be fetched. */
import { crc32, deflateSync } from 'node:zlib';
import { ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { IMAGE_MODELS } from '../account/models.ts';
import { opening, reply, type Script, step } from './script.ts';

function chunk(name: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(name, 'latin1'), data]);
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, check]);
}

const HILLS = [
  [0.5, [233, 164, 118]],
  [0.62, [166, 108, 112]],
  [0.76, [84, 66, 92]],
] as const;

export function hillsPng(width: number, height: number): Buffer {
  const line = 1 + width * 3;
  const pixels = Buffer.alloc(line * height);
  const edges = HILLS.map(([at], hill) =>
    Array.from({ length: width }, (_, x) => {
      const along = x / width;
      return height * (at + 0.07 * Math.sin(along * (5 + 3 * hill) + hill * 2) + 0.02 * Math.sin(along * 23 + hill));
    }),
  );
  for (let y = 0; y < height; y++) {
    const down = y / height;
    for (let x = 0; x < width; x++) {
      const isSun = Math.hypot(x - width * 0.68, y - height * 0.34) < height * 0.08;
      let color: readonly number[] = isSun ? [255, 238, 190] : [250 - 40 * down, 190 - 30 * down, 150 + 40 * down];
      for (const [hill, edge] of edges.entries()) if (y > edge[x]!) color = HILLS[hill]![1];
      pixels.set(color, y * line + 1 + x * 3);
    }
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width);
  head.writeUInt32BE(height, 4);
  // Eight bits for each of three colours.
  head.set([8, 2], 8);
  const parts = [chunk('IHDR', head), chunk('IDAT', deflateSync(pixels)), chunk('IEND', Buffer.alloc(0))];
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...parts]);
}

export const picture: Script = function* (turn) {
  const version = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
  const title = turn.chinese ? '傍晚的山丘' : 'Hills in the evening';
  const content = hillsPng(1_200, 800).toString('latin1');
  yield* opening(turn);
  const delegate = turn.imageModel ?? IMAGE_MODELS[0].modelId;
  yield step(ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID, 'model', 'completed', { delegate });
  yield { pauseMs: 300 };
  yield {
    commits: {
      ...version,
      title,
      artifactKind: 'image',
      files: [{ filePath: 'hills.png', mimeType: 'image/png', content }],
    },
  };
  yield* reply(turn.chinese ? '画好了：夕阳下的三重山丘。' : 'Here it is: three rows of hills before the setting sun.');
};
