import { host } from './host.ts';

const TEXT = 'text/plain';

/** What the clipboard holds, by format. */
let contents = new Map<string, Blob>();

async function readText(): Promise<string> {
  return (await current()).get(TEXT)?.text() ?? '';
}

async function writeText(text: string): Promise<void> {
  await putOnClipboard({ [TEXT]: String(text) });
}

async function read(): Promise<ClipboardItem[]> {
  const found = await current();
  return found.size === 0 ? [] : [new ClipboardItem(Object.fromEntries(found))];
}

/** A page may have copied something since: then the formats kept here are out of date. */
async function current(): Promise<Map<string, Blob>> {
  const shared = await host.clipboard?.readText().catch(() => undefined);
  if (shared === undefined || shared === ((await contents.get(TEXT)?.text()) ?? '')) return contents;
  contents = new Map(shared ? [[TEXT, new Blob([shared], { type: TEXT })]] : []);
  return contents;
}

/** Puts several formats of one thing on the clipboard, such as the copy of a file. */
export async function putOnClipboard(formats: Record<string, string | Blob>) {
  contents = new Map(Object.entries(formats).map(([type, data]) => [type, new Blob([data], { type })]));
  await host.clipboard?.writeText((await contents.get(TEXT)?.text()) ?? '');
}

export class ClipboardItem {
  readonly types: string[];
  readonly #items: Record<string, Blob>;

  constructor(items: Record<string, Blob>) {
    this.#items = items;
    this.types = Object.keys(items);
  }

  async getType(type: string): Promise<Blob> {
    const found = this.#items[type];
    if (!found) throw new Error(`The type '${type}' was not found`);
    return found;
  }
}

async function write([item]: ClipboardItem[]): Promise<void> {
  const formats = (item?.types ?? []).map(async type => [type, await item!.getType(type)] as const);
  await putOnClipboard(Object.fromEntries(await Promise.all(formats)));
}

export const clipboard = { read, readText, write, writeText };
