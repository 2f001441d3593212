import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { nativeImage } from '../stand-ins/electron/surfaces/nativeImage.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { assistant, refIn } from './testing/browserActions.ts';
import { setUpDesk } from './testing/desk.ts';
import type { LaunchedApplication } from './testing/launch.ts';
import type { Page } from './testing/page.ts';
import { answerText, decide, isIn, openBrowser, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const CARD = '4111111111111111';
const PAGES: Readonly<Record<string, string>> = {
  'shop.example.com/': `<title>Shop</title><style>body{margin:0}</style><a href="/next" target="_blank">Next</a> <a href="/file">File</a>
    <iframe title="Card" src="http://pay.example.org/" width="400" height="100" style="display:block;border:0"></iframe>
    <label>Day <input type="date"></label> <label for="f3">Card number</label> <input id="f3" value="5555444433332222" style="width:300px;height:30px">
    <label>Notes <textarea></textarea></label><div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML =
      '<label>Password <input type="password" value="hunter2"></label><label>Code <input autocomplete="one-time-code" value="987654"></label>'</script>
    <button onclick="document.title = 'counted ' + (window.n = (window.n || 0) + 1)">Count</button><div role="region" aria-label="Receipt" tabindex="0" style="height:3000px"></div>`,
  'paper.example.com/': `<title>Paper</title><style>body{margin:0} body>*{height:30px;margin:0;display:block;border:0;box-sizing:border-box} #written{cursor:text}</style>
    <p>Flour, water and salt make a good bread</p><div style="cursor:pointer">A row that opens</div><button>Add to basket</button>
    <div style="user-select:none">A cell of a sheet</div>
    <input value="A field"><div id="written">Write a comment</div><div id="later">Search in this paper</div>
    <label for="named">What a field is called</label><div id="inner"></div><iframe src="http://pay.example.org/" width="400"></iframe>
    <canvas width="300"></canvas><input id="named"><script>
    const open = (place, ms) => { place.onclick = () => setTimeout(() => { place.innerHTML = '<textarea>'; place.firstChild.focus(); }, ms); };
    open(written, 0); open(later, 200);
    inner.attachShadow({ mode: 'open' }).innerHTML = '<input value="A field of a part">';</script>`,
  'paper.example.com/password': '<form style="margin-top:200px"><input type="password"></form>',
  'paper.example.com/answers':
    '<header style="margin-top:200px"><form><input type="password"></form></header><h1>Which bread?</h1>',
  'shop.example.com/next': '<title>Next page</title><iframe src="http://pay.example.org/sign-in"></iframe>',
  'pay.example.org/sign-in': `<body style="height:90vh" onclick="window.open('http://pay.example.org/window')">Sign in with Pay`,
  'pay.example.org/login': 'Welcome, Mia',
  'pay.example.org/window': '<title>Sign in to Pay</title>',
  'pay.example.org/': `<title>Pay</title><style>*{margin:0}</style><label>Card <input autocomplete="cc-number" value="${CARD}"
    style="position:absolute;left:100px;top:10px;width:200px;height:30px"></label>
    <button style="position:absolute;left:100px;top:60px;width:100px;height:30px">Pay now</button>`,
};
const server = createServer((request, response) => {
  const page = PAGES[`${request.headers.host}${request.url}`];
  const isFile = request.url === '/file';
  response.writeHead(page || isFile ? 200 : 404, {
    'content-type': isFile ? 'application/zip' : 'text/html',
    'set-cookie': 'signed=in; max-age=9999',
    ...(isFile && { 'content-disposition': 'attachment; filename="a.zip"' }),
  });
  response.end(page ?? 'x'.repeat(9));
});
await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
const ferry = await openFerrySite();
const { port } = server.address() as { port: number };
const sites = { 'ferry.example.com': ferry.port, '*.example.com': port, '*.example.org': port };
after(() => {
  ferry.close();
  server.close();
  server.closeAllConnections();
});

/** The page around a site is drawn so much larger, and the site still fills the place that is kept for it. */
async function liesInItsPlace({ page, electron }: LaunchedApplication, site: Page, zoom: number) {
  const place = await page.waitFor(wanted => {
    const found = document.querySelector('.ViewPlace')?.getBoundingClientRect();
    if (!found || Math.abs(devicePixelRatio - wanted) > 0.01) return null;
    const [left, top, right, bottom] = [found.left, found.top, found.right, found.bottom].map(edge =>
      Math.round(edge * devicePixelRatio),
    ) as [number, number, number, number];
    return { left, top, width: right - left, height: bottom - top };
  }, zoom);
  await site.waitFor((width, height) => innerWidth === width && innerHeight === height, place.width, place.height);
  const before = await site.evaluate(() => document.title);
  const { x, y } = await site.evaluate(
    () => document.querySelector('button')!.getBoundingClientRect().toJSON() as DOMRect,
  );
  await electron.clickWindow({ x: place.left + x + 5, y: place.top + y + 5 });
  await site.waitFor(title => document.title !== title, before);
}

test('a person browses beside the chat, and is still signed in to a site after a restart', async () => {
  await using desk = await setUpDesk();
  {
    await using running = await desk.start({ sites });
    const { page } = running;
    await signIn(page, desk.core.people.user);
    await openBrowser(running, 'http://shop.example.com/');
    const shop = await running.pageAt('shop.example.com');
    await shop.waitFor(() => document.hasFocus());
    await shop.press('Tab');
    // Without a mouse there is one way out of the page and back.
    await shop.press('F6');
    await page.waitFor(() => document.hasFocus());
    await page.press('Shift+F6');
    await shop.waitFor(() => document.hasFocus());
    await running.electron.clickApplicationMenu('New Chat');
    await page.type('Which ferry?');
    await running.electron.clickApplicationMenu('Zoom In');
    await liesInItsPlace(running, shop, 1.1);
    assert.equal(await running.electron.askForCertificate(shop.id, 'Mia'), null);
    await shop.click('a[href="/file"]');
    await page.waitForText('The page wants to download a.zip');
    await shop.click('a[target]');
    await page.waitForText('Next page');
    // Somebody else's button in a page opens a window of theirs.
    await (await running.pageAt('/next')).click('iframe');
    await running.pageAt('pay.example.org/window');
    await page.click({ role: 'tab', name: 'counted 1' });
    await page.waitFor(() => document.querySelectorAll('.TabStrip [role=tab]').length === 3);
  }
  await using running = await desk.start({ sites });
  await isIn(running.page);
  const shop = await running.pageAt('shop.example.com');
  assert.equal(await shop.evaluate(() => document.cookie), 'signed=in');
  await liesInItsPlace(running, shop, 1.1);
  const address = { role: 'textbox', name: 'Address or search' };
  await running.page.type('http://169.254.169.254/latest', address);
  await running.page.press('Enter');
  await running.page.waitForText('169.254.169.254/latest was not opened.');
  const typed = () => (document.activeElement as HTMLInputElement).value;
  assert.equal(await running.page.evaluate(typed), 'http://169.254.169.254/latest');
  await running.page.press('Escape');
  // What this computer itself serves belongs in the preview.
  await running.page.type(`localhost:${port}/here`, address);
  await running.page.press('Enter');
  await running.pageAt('/here');
});

test('what is written after a press on a page’s text goes into the message, and all else is for the page', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites });
  const { page, electron } = running;
  await signIn(page, desk.core.people.user);
  await openBrowser(running, 'http://paper.example.com/');
  const paper = await running.pageAt('paper.example.com');
  const { x, y } = await page.evaluate(
    () => document.querySelector('.ViewPlace')!.getBoundingClientRect().toJSON() as DOMRect,
  );
  async function writeAfter(row: number | null, count = 1) {
    const message = () =>
      page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')!.value.length);
    const before = await message();
    if (row !== null) await electron.clickWindow({ x: x + 25, y: y + row * 30 + 8, count });
    await pause(350);
    await electron.type(paper.id, 'a');
    await pause(50);
    return (await message()) > before;
  }
  for (const [row, [pressed, isForPage]] of (
    [
      ['text', false],
      ['a row that opens', false],
      ['a button', false],
      ['a cell of a sheet', true],
      ['a field', true],
      ['what becomes a field', true],
      ['what becomes one later', true],
      ['the name of a field', true],
      ['a field of a part', true],
      ['a frame', true],
      ['a drawing', true],
    ] as const
  ).entries()) {
    assert.equal(await writeAfter(0, 2), true, 'a marked word');
    assert.equal(await writeAfter(row), !isForPage, pressed);
  }
  assert.equal(await writeAfter(4), false);
  await paper.evaluate(() => (document.activeElement as HTMLElement).blur());
  await pause(1_300);
  assert.equal(await writeAfter(null), true, 'a field that has let go of the keys');
  assert.equal(await writeAfter(4), false);
  const disable = (isBusy: boolean) => void (document.querySelector('input')!.disabled = isBusy);
  await paper.evaluate(disable, true);
  await pause(1_300);
  assert.equal(await writeAfter(null), false, 'a field that waits for an answer');
  await paper.evaluate(disable, false);
  assert.equal(await writeAfter(9), false);
  await paper.evaluate(() => void (document.querySelector('iframe')!.src += 'login'));
  await pause(1_800);
  assert.equal(await writeAfter(null), true, 'a frame that has no field any more');
  assert.equal(await writeAfter(9), true, 'text in a frame');
  assert.equal(await writeAfter(0), true, 'text beside a frame that was a sign-in');
  await paper.evaluate(() => document.querySelector('iframe')!.remove());
  await electron.clickWindow(
    await page.evaluate(() => document.querySelector('.Composer-field')!.getBoundingClientRect().toJSON() as DOMRect),
  );
  await page.waitFor(() => document.hasFocus());
  const add = (html: string) => document.body.insertAdjacentHTML('beforeend', html);
  await paper.evaluate(add, '<form><input type="password"></form>');
  assert.equal(await writeAfter(0), true, 'text beside a sign-in that nobody uses');
  await electron.clickWindow({ x: x + 25, y: y + 8 });
  await pause(350);
  await paper.evaluate(add, '<input type="password">');
  assert.equal(await writeAfter(null), false, 'what may be a password');
  assert.equal(await writeAfter(0), true, 'text of a page without forms, away from its sign-in');
  await paper.evaluate(() => {
    const [field, button] = [document.querySelector('body > [type="password"]')!, document.querySelector('button')!];
    field.remove();
    button.onclick = () => button.after(field);
  });
  assert.equal(await writeAfter(2), false, 'a button that brings up a sign-in without a caret');
  await paper.evaluate(() => void (location.href = '/password'));
  const next = await running.pageAt('/password');
  await next.waitFor(() => document.readyState === 'complete');
  assert.equal(await writeAfter(null), false, 'a page that is a sign-in without a caret');
  await next.evaluate(() => document.querySelector('input')!.focus());
  assert.equal(await writeAfter(0), false, 'what lies over a sign-in is pressed away');
  await next.evaluate(() => {
    const form = document.querySelector('form')!;
    form.insertAdjacentHTML('beforeend', '<button type="button" onclick="disabled = true">Log in</button>');
    form.querySelector('button')!.style.cssText = 'position:fixed;left:0;top:0;width:100px;height:30px';
  });
  assert.equal(await writeAfter(0), false, 'a sign-in that waits for its answer');
  await next.evaluate(() => {
    document.querySelector('form')!.outerHTML = '<h1 tabindex="-1">Welcome</h1>';
    document.querySelector('h1')!.focus();
  });
  await pause(1_500);
  assert.equal(await writeAfter(null), true, 'a page that has gone on in place of its sign-in');
  await next.evaluate(() => {
    document.body.innerHTML = '<form><input name="email" style="position:fixed;left:0;top:0;height:30px"></form>';
    document.querySelector('form')!.onsubmit = event => {
      event.preventDefault();
      document.body.textContent = 'Loading…';
    };
  });
  assert.equal(await writeAfter(0), false);
  await electron.press(next.id, 'Enter');
  await pause(2_000);
  assert.equal(await writeAfter(null), false, 'a page that may ask for a password next');
  await next.evaluate(() => void (document.body.textContent = 'We have sent you a link'));
  await pause(1_800);
  assert.equal(await writeAfter(null), true, 'a page that has asked for none');
  await electron.clickWindow({ x: x + 25, y: y + 8 });
  await next.evaluate(() => void (location.href = '/answers'));
  await (await running.pageAt('/answers')).waitFor(() => document.readyState === 'complete');
  assert.equal(await writeAfter(null), true, 'a page with a sign-in above what it is about');
  // An input method needs the message before the first letter.
  await page.evaluate(() => veskBrell.app.setUiLocale('zh'));
  assert.equal(await writeAfter(7), false);
  await next.evaluate(() => void (location.href = '/'));
  await page.waitFor(() => document.hasFocus());
  await electron.clickWindow({ x: x + 25, y: y + 2 * 30 + 8 });
  await page.waitFor(() => document.hasFocus());
});

const isPictureShown = () => document.querySelector<HTMLImageElement>('.RunPicture img')?.naturalWidth === 320;

test('the assistant books a crossing once it may, and lets the page go at the first press in it', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites });
  const { page, electron } = running;
  await signIn(page, desk.core.people.user);
  await say(page, '/browse');
  await page.waitForText('Pay on ferry.example.com?');
  await page.waitForText('Waits for you: payment');
  await page.waitFor(() => /waiting for you.*Payment/.test(document.querySelector('.HandLine')?.textContent ?? ''));
  // Who is asked may look around in the page first.
  await electron.clickWindow({ x: 900, y: 700 });
  // What they write there themselves was not asked about: nothing is sent before they have seen the question again.
  const booking = await running.pageAt('ferry.example.com/book');
  await booking.type(' One more', 'textarea');
  await decide(page, 'Allow once');
  await page.waitFor(() => document.querySelector('.Ask') === null);
  await page.waitForText('Pay on ferry.example.com?');
  await decide(page, 'Allow once');
  assert.match(await wholeAnswer(page), /9:10 is booked/);
  // What was paid stands in the chat; the steps on the way there open.
  await page.waitForText('Confirmed once · Payment');
  await page.click('button.Work-line');
  await page.waitForText('Writing to the crew');
  // What it saw last stays on this computer, for the person to look at.
  await page.waitFor(isPictureShown);

  await say(page, '/browse');
  await page.waitFor(() => /using this.*Filling/.test(document.querySelector('.HandLine')?.textContent ?? ''));
  await electron.clickWindow({ x: 900, y: 500 });
  await page.waitForText('You’re in control');
  assert.equal(await answerText(page), '');
  await page.click({ role: 'button', name: 'Hand back' });
  await decide(page, 'Don’t allow');
  assert.match(await wholeAnswer(page), /I stopped in the browser/);

  // Who stops it, there or in the chat, has answered what it asks.
  for (const stop of ['.HandLine .Button', '.Composer-stop']) {
    await say(page, '/browse');
    await page.waitForText('Pay on ferry.example.com?');
    await page.click(stop);
    await page.waitFor(() => !document.querySelector('.Ask') && document.querySelector('.Composer-send') !== null);
  }
  await running.close();
  await using later = await desk.start({ sites });
  await later.page.waitFor(isPictureShown);
});

test('where a page asks for a sign-in, the person has it until they say that the assistant may go on', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites });
  const { page } = running;
  await signIn(page, desk.core.people.user);
  await say(page, '/browse http://ferry.example.com/account');
  await page.waitForText('Do this in the browser');
  const site = await running.pageAt('ferry.example.com/account');
  // What the person writes in the chat meanwhile stays there, though the page beside it has a field to begin in.
  await page.type('Thanks');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')!.value), 'Thanks');
  // Nobody clicks into a page before they see it.
  const width = await page.waitFor(() => document.querySelector('.ViewPlace')?.clientWidth);
  await site.waitFor(wanted => innerWidth === wanted, width);
  await site.type('mia', 'input[name=email]');
  await site.press('Enter');
  await running.pageAt('email=mia');
  assert.ok(!(await page.text()).includes('You’re in control'));
  await decide(page, 'Continue');
  await page.waitForText('Your crossings – Island Ferry is open beside this chat.');
});

test('what only the person may fill in is neither read, seen nor pressed by the assistant', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites });
  await signIn(running.page, desk.core.people.user);
  // The person writes all the while.
  await running.page.type('Half a', { role: 'textbox', name: 'Message' });
  const runId = `run_${randomUUID()}`;
  const act = assistant(desk.core, runId);
  const [, seen, picture, whole] = await act(
    ['navigate', { url: 'http://shop.example.com/' }],
    ['snapshot'],
    ['screenshot'],
    ['screenshot', { fullPage: true }],
  );
  for (const secret of [CARD, '5555', 'hunter2', '987654']) assert.ok(!String(seen!['text']).includes(secret), secret);
  for (const taken of [picture!, whole!]) {
    const { data } = taken['screenshot'] as { data: string };
    const pixels = nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
    const shop = await running.pageAt('shop.example.com');
    // The field of the other site's frame, at its far end, and one that only its label tells of.
    const fields = await shop.evaluate(() =>
      (['iframe', '#f3'] as const).map(selector => {
        const { x, y } = document.querySelector(selector)!.getBoundingClientRect();
        return { x: Math.round(x) + 290, y: Math.round(y + scrollY) + 25 };
      }),
    );
    for (const field of fields) {
      const painted = pixels.crop({ ...field, width: 1, height: 1 }).toBitmap();
      assert.deepEqual([...painted.subarray(0, 3)], [128, 128, 128]);
    }
  }
  const top = 100 - 30;
  const shop = await running.pageAt('shop.example.com');
  const at = await shop.evaluate(() => document.querySelector('iframe')!.getBoundingClientRect().top);
  const [paid, pressed, typed] = await act(
    ['click', { x: 150, y: at + top }],
    ['click', { x: 200, y: at + 25 }],
    ['press_key', { key: '4' }],
  );
  assert.deepEqual([paid!['category'], pressed!['outcome'], typed!['field']], ['payment', 'done', 'credit_card']);
  // A run may ask for one thing while another waits for its answer.
  const [other] = await assistant(desk.core, runId)(['click', { x: 150, y: at + top }]);
  assert.equal(other!['category'], 'payment');
  const [counted, receipt, , , , away, file] = await assistant(desk.core)(
    ['click', { element: 'Count', ref: refIn(seen!, 'Count') }],
    ['screenshot', { element: 'Receipt', ref: refIn(seen!, 'Receipt') }],
    ['type', { element: 'Day', ref: refIn(seen!, 'Day'), text: '2027-01-31' }],
    ['type', { element: 'Notes', ref: refIn(seen!, 'Notes'), text: 'Two bikes' }],
    ['press_key', { key: 'Enter' }],
    ['navigate', { url: 'http://192.168.0.1/' }],
    ['navigate', { url: 'http://shop.example.com/file' }],
  );
  assert.equal(await shop.evaluate(() => document.querySelector<HTMLInputElement>('[type=date]')!.value), '2027-01-31');
  assert.equal(await shop.evaluate(() => document.querySelector('textarea')!.value), 'Two bikes\n');
  assert.equal(await running.page.evaluate(() => document.querySelector('.ViewPlace')), null, 'nobody saw the tab');
  await running.page.type(' sentence');
  assert.equal(await running.page.evaluate(() => document.querySelector('textarea')!.value), 'Half a sentence');
  assert.deepEqual([counted!['title'], away!['reason']], ['counted 1', 'url_policy']);
  assert.equal((receipt!['screenshot'] as { height: number }).height, 3000, 'more than the view shows');
  assert.match(String(file!['message']), /^Nothing was downloaded yet/);
  // By itself it goes to a page of another process, where the same numbers stand for other elements.
  await shop.evaluate(() => void setTimeout(() => location.assign('http://pay.example.org/')));
  const pay = await running.pageAt('pay.example.org/');
  const [late] = await act(['click', { element: 'Count', ref: refIn(seen!, 'Count') }]);
  assert.match(String(late!['message']), /not in the latest snapshot/);
  // A yes for one site counts for no other.
  const payThere = ['click', { x: 150, y: 75 }, 'payment'] as const;
  const [elsewhere] = await act([...payThere]);
  assert.deepEqual([elsewhere!['outcome'], elsewhere!['category']], ['confirmation_required', 'payment']);
  assert.equal((await act([...payThere]))[0]!['outcome'], 'done');
  // What crashes says so at once, and can be loaded again.
  pay.protocol('Page.crash').catch(() => {});
  const [crashed, again] = await act(['snapshot'], ['reload']);
  assert.match(String(crashed!['message']), /crashed/);
  assert.equal(again!['outcome'], 'done');
});

test('in a page that the person has zoomed the assistant presses, asks and hides as in any other', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites });
  await signIn(running.page, desk.core.people.user);
  await openBrowser(running, 'http://shop.example.com/next');
  const open = await running.pageAt('shop.example.com/next');
  await open.press('Tab');
  // Each makes it a little larger, up to almost half as large again, on all pages of the site.
  for (const zoom of [1.09, 1.19, 1.31, 1.43]) {
    await running.electron.clickApplicationMenu('Zoom In');
    await open.waitFor(least => devicePixelRatio > least, zoom);
  }
  await open.evaluate(() => location.assign('http://pay.example.org/window'));
  await running.pageAt('pay.example.org/window');
  const act = assistant(desk.core);
  const [, outline, picture] = await act(
    ['navigate', { url: 'http://shop.example.com/' }],
    ['snapshot'],
    ['screenshot'],
  );
  const shop = await running.pageAt('shop.example.com');
  const { zoom, size, card, label, count } = await shop.evaluate(() => {
    const corner = (selector: string) => document.querySelector(selector)!.getBoundingClientRect().toJSON() as DOMRect;
    const size = `${innerWidth} × ${innerHeight}`;
    return { zoom: devicePixelRatio, size, card: corner('iframe'), label: corner('#f3'), count: corner('button') };
  });
  assert.ok(zoom > 1.43);
  const { data } = picture!['screenshot'] as { data: string };
  const pixels = nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  for (const { x, y } of [card, label]) {
    const at = { x: Math.round((x + 290) * zoom), y: Math.round((y + 25) * zoom) };
    const painted = pixels.crop({ ...at, width: 1, height: 1 }).toBitmap();
    assert.deepEqual([...painted.subarray(0, 3)], [128, 128, 128]);
  }
  // Who reads a place off the picture must know that the page counts otherwise.
  assert.ok(String(picture!['message']).includes(size), String(picture!['message']));
  const [byName, byPlace] = await act(
    ['click', { element: 'Count', ref: refIn(outline!, 'Count') }],
    ['click', { x: count.x + count.width - 2, y: count.y + count.height - 2 }],
  );
  assert.deepEqual([byName!['title'], byPlace!['title']], ['counted 1', 'counted 2']);
  await shop.evaluate(() => scrollTo(0, 40));
  const [paid] = await act(['click', { x: card.x + 195, y: card.y + 85 - 40 }]);
  assert.equal(paid!['category'], 'payment');
});
