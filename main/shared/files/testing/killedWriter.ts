/** Writes a file in one of several ways, and kills itself before the step with the given number. */
import fs from 'node:fs';
import files from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createPrivateFiles } from '../../../../shared/files/privateFiles.ts';
import { holdFolder } from '../heldFolder.ts';
import { claim, replaceFile, stage } from '../stagedFiles.ts';

const [way, folder = '', text = '', killAt = ''] = process.argv.slice(2);
let step = 0;

type Calls = Record<string, unknown>;
/** Counts each call that changes the disk. */
function counted(calls: object, names: readonly string[]) {
  for (const name of names) {
    const call = (calls as Calls)[name] as (...args: unknown[]) => unknown;
    (calls as Calls)[name] = function (this: unknown, ...args: unknown[]) {
      if (++step === Number(killAt)) process.kill(process.pid, 'SIGKILL');
      if (way === 'claim-without-links' && name === 'link') {
        return Promise.reject(Object.assign(new Error('no hard links'), { code: 'EPERM' }));
      }
      return call.apply(this, args);
    };
  }
}

const open = files.open;
counted(files, ['open', 'link', 'rename', 'rm']);
const probe = await open(process.execPath);
counted(Object.getPrototypeOf(probe), ['write', 'chmod', 'sync']);
await probe.close();
counted(fs, ['openSync', 'writeFileSync', 'fsyncSync', 'renameSync', 'rmSync']);

if (way === 'private') {
  createPrivateFiles({ fs, dirname, processId: process.pid }).writeText(join(folder, 'a.txt'), text);
} else {
  const held = await holdFolder(folder);
  // In two pieces, so that there is a moment in which half of it is written.
  const pieces = [text.slice(0, text.length / 2), text.slice(text.length / 2)].map(piece => Buffer.from(piece));
  const staged = await stage(
    held,
    (async function* () {
      yield* pieces;
    })(),
  );
  if (way === 'replace') await replaceFile(held, staged, 'a.txt');
  else await claim(held, staged, ['a.txt', 'a (2).txt']);
  await held.close();
}
