import { createHash } from 'node:crypto';
import { openRegular } from './readRegular.ts';

/** Of a file of any size, in steady memory. */
export async function streamSha256(absolutePath: string): Promise<{ sha256: string; byteSize: number }> {
  const opened = await openRegular(absolutePath);
  if (opened.state !== 'found') {
    const code = opened.state === 'missing' ? 'ENOENT' : opened.code;
    throw Object.assign(new Error('The file cannot be read.'), { code });
  }
  const { file } = opened;
  try {
    const hash = createHash('sha256');
    let byteSize = 0;
    for await (const piece of file.createReadStream({ autoClose: false, highWaterMark: 256 * 1024 })) {
      hash.update(piece);
      byteSize += piece.length;
    }
    return { sha256: hash.digest('hex'), byteSize };
  } finally {
    await file.close().catch(() => {});
  }
}
