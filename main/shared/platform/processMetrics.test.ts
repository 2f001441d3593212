import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createProcessMetrics } from './processMetrics.ts';

const status = (seccomp: number, ...pids: number[]) =>
  `Name:\tchrome\nNSpid:\t${pids.join('\t')}\nSeccomp:\t${seccomp}\n`;

test('on Linux the kernel tells what the platform leaves out', () => {
  const statuses: Record<number, string> = { 1: status(2, 1, 4), 2: status(2, 2), 3: status(0, 3, 4) };
  const kernelStatus = (pid: number) => {
    const text = statuses[pid];
    if (!text) throw new Error('ENOENT');
    return text;
  };
  const all = [{ pid: 1 }, { pid: 2 }, { pid: 3 }, { pid: 4 }, { pid: 5, sandboxed: true }];
  const sandboxed = (platform: NodeJS.Platform) =>
    createProcessMetrics({ read: () => all, platform, kernelStatus })().map(it => it.sandboxed);
  assert.deepEqual(sandboxed('linux'), [true, false, false, undefined, true]);
  assert.deepEqual(sandboxed('darwin'), [undefined, undefined, undefined, undefined, true]);
});
