import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { runUntilEnd } from './runUntilEnd.ts';

test('an application that asks for a new start gets it, with the arguments that it wants', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'run-until-end-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const application = join(folder, 'main.mjs');
  const seen = join(folder, 'seen');
  writeFileSync(
    application,
    `import { appendFileSync } from 'node:fs';
     import { app } from 'electron';
     const [, ...args] = process.argv;
     appendFileSync(${JSON.stringify(seen)}, args.slice(args.indexOf(${JSON.stringify(application)}) + 1).join() + ';');
     if (args.at(-1) === 'first') app.relaunch({ args: [...args, 'second'] });
     if (args.at(-1) === 'second') app.relaunch({ args: [...args.slice(0, -1), 'third'] });
     app.exit(args.at(-1) === 'third' ? 3 : 0);`,
  );
  const standIn = join(import.meta.dirname, '../stand-ins/electron/run.mjs');
  const program = { command: process.execPath, options: [standIn, '--headless', `--user-data-dir=${folder}`] };
  assert.equal(await runUntilEnd(program, [application, 'first'], process.env), 3);
  assert.equal(readFileSync(seen, 'utf8'), 'first;first,second;first,third;');
});
