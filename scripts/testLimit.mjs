// Ends a test that no longer reacts, such as one in an endless loop: the runner's own time limit cannot reach it. And ends
// the process of tests that are done but left something open, such as a browser after a failure. The runner's own way to do
// that loses tests which it has not told of yet.
import { after, beforeEach } from 'node:test';
import { Worker } from 'node:worker_threads';

const watch = `
  const { parentPort, workerData } = require('node:worker_threads');
  let end;
  const give = name => {
    clearTimeout(end);
    end = setTimeout(() => {
      require('node:fs').writeSync(2, 'No longer reacts: ' + name + '\\n');
      process.kill(process.pid, 'SIGKILL');
    }, workerData.limitMs);
  };
  give(workerData.file);
  parentPort.on('message', give);
`;

// The runner itself loads this file as well.
if (process.env.NODE_TEST_CONTEXT) {
  const workerData = { file: process.argv[1], limitMs: Number(process.env.TEST_LIMIT_MS) };
  const worker = new Worker(watch, { eval: true, workerData });
  worker.unref();
  beforeEach(test => worker.postMessage(test.name));
  after(() => void setTimeout(() => process.exit(), 10_000).unref());
}
