/** A small site to browse without a network: a timetable, a booking, and a field for a card. Nothing is booked. */
import { createServer } from 'node:http';
import { FERRY_FILES } from './ferryFiles.ts';
import { FERRY_HOST } from './names.ts';

const CROSSINGS = [
  ['7:30', '8:10', 0],
  ['9:10', '9:50', 4],
  ['10:50', '11:30', 1],
  ['12:30', '13:10', 6],
] as const;

const style = `
*{box-sizing:border-box;margin:0}body{font:16px/24px system-ui,sans-serif;color:#12344d;background:#fff}
header{display:flex;align-items:center;gap:24px;padding:14px 32px}header b{flex:1;font-size:18px;color:#134f7a}a{color:inherit}
.sea{padding:36px 32px 56px;background:linear-gradient(#bfe0ee,#74b2d3)}h1{font-size:30px;line-height:38px}
main{display:grid;gap:10px;padding:24px 32px}h2{font-size:18px}
.row{display:flex;align-items:center;gap:16px;padding:10px 12px 10px 18px;border:1px solid #d9e3ea;border-radius:10px}.row span{flex:1;color:#5f7486}
button,.button{padding:8px 18px;border:0;border-radius:20px;background:#134f7a;color:#fff;font:600 15px/24px inherit;text-decoration:none;cursor:pointer}
form{display:grid;gap:12px;max-width:420px}label{display:grid;gap:4px;font-size:14px}input,textarea{padding:8px 12px;border:1px solid #c4d3dd;border-radius:8px;font:inherit}`;

const page = (title: string, body: string) =>
  `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title>` +
  `<link rel="icon" href="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 8'%3E%3Crect width='8' height='8' rx='2' fill='%23134f7a'/%3E%3C/svg%3E">` +
  `<style>${style}</style><header><b>Island Ferry</b><a href="/">Timetable</a><a href="/harbours">Harbours</a></header>${body}</html>`;

const timetable = () =>
  page(
    'Island Ferry',
    `<div class="sea"><h1>Over to the island</h1><p>Forty minutes, all year round.</p></div><main><h2>Saturday morning</h2>${CROSSINGS.map(
      ([leaves, arrives, places]) =>
        `<div class="row"><b>${leaves} – ${arrives}</b><span>${places ? `${places} places for bicycles` : 'No room for bicycles'}</span>${
          places ? `<a class="button" href="/book?at=${leaves}" aria-label="Choose ${leaves}">Choose</a>` : ''
        }</div>`,
    ).join('')}</main>`,
  );

const booking = (at: string) =>
  page(
    'Your crossing – Island Ferry',
    `<main><h2>Saturday, ${at}</h2><form action="/booked"><label>Name<input name="name" autocomplete="name"></label><label>Message to the crew<textarea name="message"></textarea></label><label>Card number<input name="card" autocomplete="cc-number" inputmode="numeric"></label><button>Book the crossing</button></form></main>`,
  );

export interface FerrySite {
  port: number;
  close(): void;
}

export async function openFerrySite(): Promise<FerrySite> {
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', `http://${FERRY_HOST}`);
    const at = /^\d{1,2}:\d\d$/.exec(searchParams.get('at') ?? '')?.[0] ?? '9:10';
    const pages: Readonly<Record<string, () => string>> = {
      '/': timetable,
      '/book': () => booking(at),
      '/booked': () =>
        page('Booked – Island Ferry', '<main><h2>See you on board</h2><p>Your crossing is booked.</p></main>'),
      // Nothing is checked: whoever sends the form is in.
      '/account': () =>
        searchParams.has('email')
          ? page('Your crossings – Island Ferry', '<main><h2>Your crossings</h2><p>Saturday, 9:10</p></main>')
          : page(
              'Sign in – Island Ferry',
              '<main><h2>Sign in</h2><form><label>E-mail<input name="email" autofocus></label><label>Password<input type="password"></label><button>Sign in</button></form></main>',
            ),
      '/harbours': () =>
        page(
          'Harbours – Island Ferry',
          '<main><h2>Old Harbour</h2><h2>North Island</h2><a href="/timetable/print">Timetable to print</a></main>',
        ),
    };
    const file = FERRY_FILES[pathname];
    if (file) {
      response.writeHead(200, { 'content-type': file.type, 'content-length': file.bytes.length });
      return void response.end(file.bytes);
    }
    const found = Object.hasOwn(pages, pathname) ? pages[pathname]! : null;
    response.writeHead(found ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' });
    response.end(found ? found() : page('Page not found', '<main><h2>There is no such page.</h2></main>'));
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  return {
    port: (server.address() as { port: number }).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
