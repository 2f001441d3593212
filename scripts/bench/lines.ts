/** What it costs to cut a stream of bytes into lines, against splitting its text in one go. */
import { LineFramer } from '../../shared/lineFramer.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const MIB = 1024 * 1024;
const TOTAL = 100 * MIB;
/** As much as a socket gives at once. */
const PIECE = 64 * 1024;
const ROUNDS = 9;
const WARM_UP = 2;

/** Messages of all lengths, a few of them with Chinese; or one line that fills it all. */
function stream(of: 'messages' | 'one line'): Buffer {
  if (of === 'one line') return Buffer.alloc(TOTAL, 'a').fill('\n', TOTAL - 1);
  const lines = Array.from({ length: 2000 }, (_, at) => {
    const text = at % 10 === 0 ? '读取文件 '.repeat(at % 70) : 'Read the file. '.repeat((at * 7) % 90);
    return `${JSON.stringify({ jsonrpc: '2.0', id: at, method: 'run.event', params: { text } })}\n`;
  });
  const block = Buffer.from(lines.join(''));
  return Buffer.concat(Array.from({ length: Math.ceil(TOTAL / block.length) }, () => block));
}

function measure(name: string, bytes: Buffer, aim: number): BenchResult {
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    let expected = 0;
    const splitting = workTime(() => {
      expected = bytes.toString('utf8').split('\n').length - 1;
    });
    let found = 0;
    const framing = workTime(() => {
      const framer = new LineFramer();
      for (let at = 0; at < bytes.length; at += PIECE) found += framer.push(bytes.subarray(at, at + PIECE)).length;
    });
    if (found !== expected) throw new Error('A line was lost.');
    if (round >= 0) ratios.push(framing / splitting);
  }
  return { name, ratio: median(ratios), aim };
}

export const run = async (): Promise<BenchResult[]> => [
  measure('100 MB of messages in lines, against splitting their text', stream('messages'), 2),
  // Copied once more than the messages, but never joined anew with each piece.
  measure('100 MB in one line, against splitting its text', stream('one line'), 3),
];
