import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { NEWS, openCompanyNetwork } from '../stand-ins/network/companyNetwork.ts';
import { setUpDesk } from './testing/desk.ts';
import { addFiles, answerText, openBrowser, say, sayHalfway, signIn, wholeAnswer } from './testing/person.ts';

/** The application on a computer of a company, whose proxy may want a password. */
async function setUpCompany(password?: string) {
  const desk = await setUpDesk();
  const company = await openCompanyNetwork({ service: desk.core, ...(password && { password }) });
  const authority = join(desk.folder, 'company.pem');
  writeFileSync(authority, company.certificate);
  const application = await desk.start({
    env: {
      VESKBRELL_AUTH_API_BASE_URL: company.bffUrl,
      VESKBRELL_CORE_GATEWAY_URL: company.gatewayUrl,
      HTTPS_PROXY: company.proxyUrl,
      HTTP_PROXY: company.proxyUrl,
      SSL_CERT_FILE: authority,
    },
  });
  return {
    desk,
    company,
    application,
    async [Symbol.asyncDispose]() {
      await application.close();
      await company.close();
      await desk[Symbol.asyncDispose]();
    },
  };
}

for (const [name, password] of [
  ['a proxy', undefined],
  ['a proxy that wants a password', 'p@ss:word/'],
] as const) {
  test(`behind ${name} and an authority of the company people sign in, chat, send a file and browse`, async () => {
    await using at = await setUpCompany(password);
    const { core, folder } = at.desk;
    const { page } = at.application;
    await signIn(page, core.people.user);
    await say(page, 'Good morning');
    assert.notEqual(await wholeAnswer(page), '');

    const film = join(folder, 'Garden.bin');
    writeFileSync(film, Buffer.alloc(5_000_000, 'garden'));
    await addFiles(page, [film]);
    await say(page, 'What is this?');
    await wholeAnswer(page);
    const [{ attachments }] = core
      .requests(runRoutes.create)
      .slice(-1)
      .map(({ text }) => JSON.parse(text));
    assert.equal(attachments.length, 1);

    await openBrowser(at.application, NEWS);
    await (await at.application.pageAt(NEWS)).waitForText('What is new in the company');
  });
}

test('an answer goes on when the computer changes its network, whose old connections fall silent', async () => {
  await using at = await setUpCompany();
  const { core } = at.desk;
  const { page } = at.application;
  await signIn(page, core.people.user);
  await sayHalfway(page, core, 'Good morning', 12);
  await page.waitFor(() => document.querySelector('article[aria-label="Assistant"] .Markdown') !== null);
  const begun = await answerText(page);
  at.company.change();
  core.runs.pace(1_000);
  const whole = await wholeAnswer(page, { waits: 2 });
  assert.ok(whole.length > begun.length && whole.startsWith(begun), `${begun} became ${whole}`);

  // Nothing says so to a message that follows at once, but that the computer was asleep.
  at.company.change();
  await at.application.electron.resume();
  await say(page, 'Good evening');
  await page.waitForText('You asked: “Good evening”');
});

test('an answer comes where something on the way holds streams back', async () => {
  await using at = await setUpCompany();
  const { core } = at.desk;
  const { page } = at.application;
  await signIn(page, core.people.user);
  at.company.holdStreams();
  await say(page, 'Good evening');
  assert.notEqual(await wholeAnswer(page, { waits: 2 }), '');
});
