import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { controlOf } from './controlClient.ts';

const application = `
  import { control } from ${JSON.stringify(import.meta.resolve('./control.ts'))};
  import { serveControl } from ${JSON.stringify(import.meta.resolve('./controlClient.ts'))};
  import { dialog } from ${JSON.stringify(import.meta.resolve('./surfaces/dialog.ts'))};
  import { powerMonitor } from ${JSON.stringify(import.meta.resolve('./surfaces/system.ts'))};
  const running = setInterval(() => {}, 1000);
  powerMonitor.on('suspend', async () => {
    const { response } = await dialog.showMessageBox({ message: 'Sleep?', buttons: ['No', 'Sleep'] });
    if (response === 1) clearInterval(running);
  });
  // The parent may speak before the application is there.
  setTimeout(() => serveControl(control), 100);
`;

test('the parent process sees calls, gives answers and raises events', async () => {
  const child = spawn(process.execPath, ['--input-type=module', '--eval', application], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: {},
  });
  const exited = once(child, 'exit');
  const electron = controlOf(child);
  await electron.suspend();
  const asked = await electron.nextCall('dialog.showMessageBox');
  assert.deepEqual(asked.args, [null, { message: 'Sleep?', buttons: ['No', 'Sleep'] }]);
  await assert.rejects(electron.nextCall('dialog.showMessageBox', asked.number, 20), /was not called within 20 ms/);
  await electron.answerMessageBox('Sleep');
  await electron.suspend();
  assert.deepEqual(await exited, [0, null], 'the channel keeps nobody alive');
  await assert.rejects(electron.calls());
});
