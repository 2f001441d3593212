/** Journeys on Electron itself, where its program can be had: `npm test -- --electron journeys/…`. */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { openConnectorSite } from '../../stand-ins/connectors/connectorSite.ts';
import { controlOf, type Remote } from '../../stand-ins/electron/controlClient.ts';
import { type Click, clickBy } from '../../stand-ins/electron/page/input.ts';
import { strokesOf, turnsOf } from '../../stand-ins/electron/page/keys.ts';
import type { pageControl } from '../../stand-ins/electron/pageControl.ts';

/** Electron's program, or `stand-in` where it can't run. */
const program = process.env.JOURNEYS_ON_ELECTRON;
export const isOnElectron = Boolean(program);

const control = join(import.meta.dirname, 'electronControl.cjs');
const root = resolve(import.meta.dirname, '../..');
const standIn = join(root, 'stand-ins/electron/run.mjs');

export function electronProgram(switches: string[]): { command: string; args: string[] } {
  const args = [...switches, '--require', control];
  if (program && program !== 'stand-in') return { command: program, args };
  return { command: process.execPath, args: [standIn, '--headless', ...args] };
}

/** Electron asks a package for the application's name and version: for a mere script it gives its own. */
export function packageOf(main: string, folder: string): string {
  const place = join(folder, 'application');
  mkdirSync(place, { recursive: true });
  const { name, productName, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  writeFileSync(
    join(place, 'package.json'),
    JSON.stringify({ name, productName, version, main: relative(place, main) }),
  );
  return place;
}

/** Sites with `https`: a browser asks for a certificate, and one server that has it answers for all of them. */
export async function serveSecurely(sites: Record<string, number> = {}) {
  const server = await openConnectorSite();
  for (const [host, port] of Object.entries(sites)) server.answerFor(host, port);
  return {
    sites: Object.fromEntries(Object.keys(sites).map(host => [host, server.port])),
    trust: `--ignore-certificate-errors-spki-list=${server.keyDigest}`,
    close: server.close,
  };
}

/** The same calls as on the stand-in. The person's hand is the page's own protocol. */
export function handOnElectron<C extends Pick<typeof pageControl, 'protocol'>>(child: ChildProcess): Remote<C> {
  const told = controlOf<typeof pageControl & { pageUnder(at: Click): { id: number; left: number; top: number } }>(
    child,
  );
  const send = (id: number, method: string, params: object) => told.protocol(id, method, params);
  async function press(id: number, keys: string) {
    for (const { event } of turnsOf(keys)) await send(id, 'Input.dispatchKeyEvent', event);
  }
  const click = (id: number, how: Click) => clickBy(event => send(id, 'Input.dispatchMouseEvent', event), how);
  const own = {
    press,
    click,
    async clickWindow(how: Click) {
      const { id, left, top } = await told.pageUnder(how);
      await click(id, { ...how, x: how.x - left, y: how.y - top });
    },
    async type(id: number, text: string) {
      for (const stroke of strokesOf(text)) {
        if ('keys' in stroke) await press(id, stroke.keys);
        else await send(id, 'Input.insertText', stroke);
      }
    },
  };
  return new Proxy(told, {
    get: (_, name) => Reflect.get(Object.hasOwn(own, name) ? own : told, name),
  }) as unknown as Remote<C>;
}
