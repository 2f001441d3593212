import assert, { partialDeepStrictEqual } from 'node:assert/strict';
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ADMIN_TOKEN_HEADER, DEVICE_SIGNATURE_HEADERS } from '../core-contracts/headers.ts';
import { hubRoutes } from '../core-contracts/hub/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import type { JsonRecord } from '../shared/reading/read.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { type WindowChannel, windowChannels } from '../window-contract/channels.ts';
import { rendererEventChannels } from '../window-contract/events.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { isIn, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

test('a settings file that is cut off, rubbish or out of reach costs no start, and the person is told', async () => {
  await using desk = await setUpDesk();
  const { core, start, folder } = desk;
  const file = join(folder, 'user-data', 'vesk-brell-settings.json');
  const before = await start();
  await signIn(before.page, core.people.user);
  await before.page.evaluate(() => veskBrell.app.saveSettings({ notificationsEnabled: false }));
  await before.close();

  const whole = readFileSync(file, 'utf8');
  writeFileSync(file, whole.slice(0, whole.indexOf('"notificationsEnabled": f') + 25));
  {
    await using application = await start();
    await application.page.waitForText('The file with your settings was damaged');
    await isIn(application.page);
    const { settings } = await application.page.evaluate(() => veskBrell.app.getState());
    assert.equal(settings.notificationsEnabled, true);
  }
  writeFileSync(file, Buffer.from([0xff, 0, 0x7b, 0x22]));
  {
    await using application = await start();
    await application.page.waitForText('The file with your settings was damaged');
    await signIn(application.page, core.people.user);
  }
  rmSync(file);
  mkdirSync(join(file, 'in the way'), { recursive: true });
  await using application = await start();
  await application.page.waitForText('can’t be saved on this computer right now');
  await signIn(application.page, core.people.user);
  await say(application.page, 'All the same?');
  assert.notEqual(await wholeAnswer(application.page), '');
});

const ask = (page: Page, channel: WindowChannel, args: unknown[] = []): Promise<unknown> =>
  page.evaluate(
    (name, given) => {
      const [area = '', action = ''] = name.split(':');
      const areas = veskBrell as unknown as Record<string, Record<string, (...args: unknown[]) => Promise<unknown>>>;
      // Some stand deeper, such as those of a view; they answer no more than that it was done.
      return areas[area]![action]?.(...given);
    },
    channel,
    args,
  );

test('a page sends a file, stops the answer, reads the run, and keeps its conversations', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  const asked = (channel: WindowChannel, ...args: unknown[]) => ask(page, channel, args) as Promise<JsonRecord>;

  const { id } = await asked('conversation:create', 'Trip');
  const file = { id: 'f1', name: 'bill.txt', type: 'file', mimeType: 'text/plain', base64: 'MTIgZXVyb3M=', size: 8 };
  // Nothing comes before it is stopped.
  desk.core.runs.pace(0);
  const { runId, success } = await asked('chat:send', 'How much is it?', id, [file]);
  assert.equal(success, true);
  partialDeepStrictEqual(await asked('chat:cancel', id), { success: true, cancelled: 1, results: [{ runId }] });
  partialDeepStrictEqual(await asked('run:get', runId), { success: true, run: { status: 'cancelled' } });
  const { events } = await asked('run:listEvents', runId, { afterSeq: 0 });
  partialDeepStrictEqual(events, [{ type: 'run_created' }, { type: 'run_cancelled' }]);
  const question = { role: 'user', content: 'How much is it?', attachments: [{ name: 'bill.txt', size: 8 }] };
  partialDeepStrictEqual(await asked('conversation:loadMessages', id), [question]);

  const title = 'Trip to the sea';
  partialDeepStrictEqual(await asked('conversation:updateMetadata', id, { title }), { session: { label: title } });
  partialDeepStrictEqual(await asked('conversation:list'), [{ id, label: title }]);
  assert.deepEqual(await asked('conversation:delete', id), { success: true });
  assert.equal(await asked('conversation:get', id), null);
  // This Core has no Local Runner to relay to.
  partialDeepStrictEqual(await asked('core:localRunnerRelayRequest', '/api/local-runner/runs/r1'), { status: 404 });
});

/** They would end what is looked at. */
const ENDS: readonly WindowChannel[] = ['window:close', 'window:quit', 'auth:logout', 'auth:logoutAllSessions'];

test('no secret reaches the page, the log or a file, whatever the page asks', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core, folder } = desk;
  const { page } = application;
  const { email, password } = core.people.admin;
  await page.evaluate(
    channels => {
      const heard: unknown[] = [];
      Object.assign(window, { heard });
      for (const channel of channels) veskBrell.on(channel, payload => heard.push([channel, payload]));
    },
    [...rendererEventChannels],
  );
  await signIn(page, core.people.admin);
  await say(page, 'Hello');
  await wholeAnswer(page);
  const { conversationId, runId } = JSON.parse((await core.requestTo(runRoutes.create)).text);

  const wishes: Partial<Record<WindowChannel, unknown[]>> = {
    'admin:authRequest': ['POST', '/login', { email, password }],
    'auth:login': [email, password],
    'conversation:loadMessages': [conversationId],
    'run:get': [runId],
    'run:listArtifacts': [runId],
    'run:listEvents': [runId],
  };
  const shown: unknown[] = [];
  for (const channel of Object.keys(windowChannels) as WindowChannel[]) {
    // Some take files or records alone: what the bridge says to others must hold no secret either.
    if (!ENDS.includes(channel)) shown.push(await ask(page, channel, wishes[channel]).catch(String));
  }
  const look = () =>
    page.evaluate(() => [document.documentElement.outerHTML, localStorage, Reflect.get(window, 'heard')] as const);
  const last = [await ask(page, 'admin:statusRequest', ['/core']), await look()];
  // The page loads anew, and may be gone before it has the answer.
  await ask(page, 'auth:logout').catch(String);
  await page.waitForText('Sign in to VeskBrell');
  shown.push(...last, await look());

  const tokens = ['authorization', ADMIN_TOKEN_HEADER, DEVICE_SIGNATURE_HEADERS.deviceToken].map(name =>
    core.requests().flatMap(({ headers }) => String(headers[name.toLowerCase()] ?? '').replace('Bearer ', '') || []),
  );
  assert.ok(tokens.every(({ length }) => length > 0));
  await application.close();
  const files = globSync(['*.json', 'logs/*.log'], { cwd: join(folder, 'user-data') });
  const written = files.map(name => readFileSync(join(folder, 'user-data', name), 'utf8'));
  assert.match(written.join(), /User logged out/);
  const all = [JSON.stringify(shown), application.output(), ...written].join();
  const secrets = new Set([password, 'PRIVATE KEY', ...tokens.flat()]);
  for (const secret of secrets) assert.ok(!all.includes(secret), `“${secret}” was found`);
});

/** Where such a path led, Core would have no route. */
const hostile: readonly [WindowChannel, ...unknown[]][] = [
  ['run:get', '..'],
  ['run:listEvents', 'x/../../stray'],
  ['run:cancel', '%2e%2e'],
  ['run:listArtifacts', '..'],
  ['run:mediaGenerationRead', '..'],
  ['run:textSegmentsRead', '.', { after: 0 }],
  ['run:statusLineRead', { runId: '..' }],
  ['run:statusLineRead', { area: 'a/../..', lang: 'en' }],
  ['assistantRun:getKernelToolCalls', 'a#b'],
  ['assistantRun:getKernelProvenance', '..'],
  ['conversation:get', '..'],
  ['conversation:delete', '../stray'],
  ['conversation:updateMetadata', '.', { title: 'x' }],
  ['conversation:loadMessages', 'a?b'],
  ['conversation:loadOlderMessages', '..'],
  ['core:backgroundTasksList', '..'],
  ['core:continuousTaskGet', '..'],
  ['core:localRunnerRelayRequest', '/api/local-runner/runs/../../stray'],
  ['core:localRunnerRelayRequest', '/api/local-runner/runs/%2E%2e'],
  ['core:localRunnerRelayRequest', '/api/local-runner/runs/r1#x'],
  ['core:localRunnerRelayRequest', '/api/local-runner/runs/r1', { method: 'DELETE' }],
  ['core:capabilityFetchJson', '/v1/capability-catalog/tools/../../stray'],
  ['core:commandBusRequest', '/api/commands/../stray'],
  ['core:commandBusRequest', `/api/commands/command_${'a'.repeat(32)}/%63onfirm`, { method: 'POST', body: {} }],
  ['admin:usersRequest', 'GET', '/../stray'],
  ['sessionPlacement:request', '../stray'],
  ['auth:revokeSession', '..'],
];

test('no path of the page leads beyond the routes that it may ask', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  await signIn(application.page, desk.core.people.user);
  for (const [channel, ...args] of hostile) {
    const answer = (await ask(application.page, channel, args)) as { success?: boolean; ok?: boolean };
    assert.equal(answer.success ?? answer.ok, false, `${channel} ${JSON.stringify(args)}`);
  }
  // The application itself asks now and then for what only the service has.
  const own = hubRoutes.browserUrlPolicy.path();
  const strays = desk.core.requests().filter(({ route, path }) => route === null && path !== own);
  assert.deepEqual(
    strays.map(({ method, path }) => `${method} ${path}`),
    [],
  );
});
