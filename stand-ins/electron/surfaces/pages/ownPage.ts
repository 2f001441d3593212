import { randomUUID } from 'node:crypto';
import type { OwnPage, Surface } from '../host.ts';

/** The name under which a page finds its way back to the stand-in. */
export const BINDING = 'standIn';
/** The page's function that takes what `respond` gave. */
export const RESPONSE = 'standInResponse';

/** What the script of a page works with. */
export interface PageWorld<Data> {
  data: Data;
  answer(value: unknown): void;
  request(value: unknown): Promise<unknown>;
}

interface Options<Data> {
  title: string;
  width: number;
  height: number;
  body: Markup;
  data: Data;
  /** Runs in the page, so it knows nothing of this module but its argument. Its source is sent: no method shorthand. */
  script: (world: PageWorld<Data>) => void;
  respond?: (request: unknown) => unknown;
  over?: Surface;
}

export function ownPage<Data>({ title, width, height, body, data, script, respond, over }: Options<Data>): OwnPage {
  const nonce = randomUUID();
  const policy = `default-src 'none'; img-src data:; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'`;
  const code = `(${script})((${worldOf})(${inScript(data)}, ${inScript(BINDING)}));`;
  const page = markup`<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<title>${title}</title>
<style nonce="${nonce}">${new Markup(STYLE)}</style>
</head>
<body${over && markup` class="over"`}>${body}<script nonce="${nonce}">${new Markup(code)}</script></body>
</html>`;
  return { html: page.text, width, height, ...(respond && { respond }), ...(over && { over }) };
}

function worldOf<Data>(data: Data, binding: string): PageWorld<Data> {
  const send = (message: unknown) =>
    (window as unknown as Record<string, (text: string) => void>)[binding]!(JSON.stringify(message));
  const open = new Map<number, (value: unknown) => void>();
  let last = 0;
  Object.assign(window, {
    standInResponse(id: number, value: unknown) {
      open.get(id)?.(value);
      open.delete(id);
    },
  });
  return {
    data,
    answer: value => send({ answer: value }),
    request: value =>
      new Promise(resolve => {
        open.set(++last, resolve);
        send({ id: last, request: value });
      }),
  };
}

const inScript = (value: unknown) => JSON.stringify(value ?? null).replaceAll('<', '\\u003c');

/** Text that is markup already. */
export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Insert = string | number | Markup | Markup[] | false | undefined;

/** Whatever is put in shows as written: what boxes say comes from outside, and their buttons count. */
export function markup(parts: TemplateStringsArray, ...inserts: Insert[]): Markup {
  return new Markup(String.raw({ raw: parts }, ...inserts.map(asMarkup)));
}

function asMarkup(insert: Insert): string {
  if (insert === undefined || insert === false) return '';
  if (insert instanceof Markup) return insert.text;
  if (Array.isArray(insert)) return insert.map(one => one.text).join('');
  return String(insert).replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);
}

const STYLE = `
:root {
  color-scheme: light dark;
  --ground: light-dark(#fbfbfa, #1f2022);
  --raised: light-dark(#ffffff, #2a2b2e);
  --text: light-dark(#1d1d1f, #ececed);
  --quiet: light-dark(#62636a, #a3a4ab);
  --line: light-dark(#dedee2, #3d3e43);
  --accent: light-dark(#2f5fd0, #7ea2f5);
  --on-accent: light-dark(#ffffff, #14161c);
}
* { box-sizing: border-box; }
body {
  margin: 0; padding: 20px; height: 100vh; overflow: auto; display: flex; flex-direction: column; gap: 12px;
  background: var(--ground); color: var(--text);
  font: 14px/1.5 system-ui, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif;
}
h1 { margin: 0; font-size: 15px; font-weight: 600; overflow-wrap: anywhere; white-space: pre-wrap; }
p { margin: 0; color: var(--quiet); overflow-wrap: anywhere; white-space: pre-wrap; }
label { display: flex; gap: 8px; align-items: center; }
button {
  font: inherit; color: inherit; padding: 5px 14px; border: 1px solid var(--line); border-radius: 7px;
  background: var(--raised); cursor: default;
}
button:disabled { opacity: 0.45; }
button.main { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
input[type="text"] {
  font: inherit; color: inherit; flex: 1; min-width: 0; padding: 5px 9px; border: 1px solid var(--line);
  border-radius: 7px; background: var(--raised);
}
.buttons { display: flex; flex-wrap: wrap; gap: 8px; justify-content: flex-end; margin-top: auto; }
.row { display: flex; gap: 8px; align-items: center; }
[hidden] { display: none !important; }
.list {
  flex: 1; min-height: 0; overflow: auto; display: flex; flex-direction: column; padding: 4px;
  border: 1px solid var(--line); border-radius: 9px; background: var(--raised);
}
.list button { border: 0; background: none; text-align: start; flex: none; overflow-wrap: anywhere; }
.list button:hover:not(:disabled), .list button[aria-selected="true"] {
  background: color-mix(in srgb, var(--accent) 16%, transparent);
}
.list button:focus-visible { outline-offset: -2px; }
.list hr { width: 100%; margin: 4px 0; border: 0; border-top: 1px solid var(--line); }
.list .inner { display: flex; flex-direction: column; padding-inline-start: 16px; }
.menu button { display: flex; gap: 8px; }
.over { padding: 0; overflow: hidden; background: none; font-size: 13px; }
.over .menu {
  position: fixed; min-width: 180px; max-width: 340px; max-height: calc(100vh - 8px); outline: 0;
  box-shadow: 0 6px 24px rgb(0 0 0 / 0.22);
}
.over .menu:not(:has([aria-checked], [aria-expanded])) .mark { display: none; }
.over .menu button { padding: 4px 10px; border-radius: 5px; }
.over .menu button:focus-visible { outline: 0; background: color-mix(in srgb, var(--accent) 16%, transparent); }
.menu button .mark { width: 1em; }
.menu button .keys { margin-inline-start: auto; color: var(--quiet); }
`;
