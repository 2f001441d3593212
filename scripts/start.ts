// npm start [-- OPTION…] [argument…]
//   --stand-in     runs on the installed Chromium also where Electron could be had
//   --headless     opens no window, also where there is a display
//   --company      stands in a company: its proxy wants a password, and signs by itself what it lets through
//   --new-pages    lets the window renew its pages: half a minute after the start, once nobody would notice
//   --new-version  offers a new version of the application; a restart then finds the one that is here
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CORE_RENDERER_ORIGIN } from '../core-contracts/previews/origins.ts';
import { CONNECTOR_HOST, ISSUER, openConnectorSite, SIGN_IN_HOST } from '../stand-ins/connectors/connectorSite.ts';
import { startLocalCore } from '../stand-ins/core/start.ts';
import { findChromium } from '../stand-ins/electron/chromium/find.ts';
import { NEWS, openCompanyNetwork } from '../stand-ins/network/companyNetwork.ts';
import { openReleaseServer } from '../stand-ins/releases/releaseServer.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import { openMovingSite } from '../stand-ins/sites/moving.ts';
import { FERRY_HOST, MOVING_HOST } from '../stand-ins/sites/names.ts';
import { buildDist } from './build.ts';
import { usableElectron } from './findElectron.ts';
import { waitForLock } from './lock.mjs';
import { makeReleaseKey, readPages, signedPages, signedRelease } from './releases.ts';
import { type Program, runUntilEnd } from './runUntilEnd.ts';

const root = join(import.meta.dirname, '..');
const own = ['--stand-in', '--headless', '--new-pages', '--new-version', '--company'];
const given = process.argv.slice(2);
const options = new Set(given.filter(argument => own.includes(argument)));
const { env, platform } = process;

const hasDisplay = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
const isHeadless = options.has('--headless') || !hasDisplay;

async function chooseProgram(): Promise<Program & { says: string }> {
  const electron = options.has('--stand-in') || options.has('--company') || isHeadless ? null : await usableElectron();
  // On Wayland no window may say where it lies, and some belong beside others.
  const onX11 = platform === 'linux' && env.DISPLAY ? ['--ozone-platform=x11'] : [];
  if (electron) return { says: 'Running on Electron.', command: electron, options: onX11 };

  if (!findChromium()) {
    const setUp = [join(root, 'scripts/setup.mjs'), '--browser'];
    if (spawnSync(process.execPath, setUp, { stdio: 'inherit' }).status !== 0) process.exit(1);
  }
  const where = isHeadless ? 'without a window' : 'in a window of that browser';
  return {
    says: `Running on the stand-in for Electron, over the installed Chromium, ${where}${hasDisplay ? '' : ': there is no display'}.`,
    command: process.execPath,
    options: [
      join(root, 'stand-ins/electron/run.mjs'),
      // What plays it are scripts of a shell.
      ...(platform === 'win32' ? [] : ['--mac-desktop']),
      ...(isHeadless ? ['--headless'] : []),
    ],
  };
}

/** A connector to sign in to, at names that no name server knows. */
function openConnector() {
  const folder = join(root, '.local');
  mkdirSync(folder, { recursive: true });
  return openConnectorSite({ folder });
}

/** The service that the application talks to: the one that the environment names, else a local one. */
async function findCore() {
  if (env.VESKBRELL_AUTH_API_BASE_URL || env.VESKBRELL_CORE_GATEWAY_URL) return null;
  const connectorSite = await openConnector();
  const giveBack = await waitForLock(join(root, 'node_modules/.core-starting'));
  try {
    const log = { debug() {}, info: console.log, warn: console.log, error: console.error };
    return { ...(await startLocalCore({ log, connectorSite })), connectorSite };
  } finally {
    giveBack();
  }
}

/** Releases to see the updates by. Each start has a key of its own: pages that an earlier one took count no more. */
async function openReleases() {
  const key = makeReleaseKey();
  const host = await openReleaseServer();
  const isNewer = options.has('--new-version');
  const { version: current } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const { description, application } = signedRelease(
    isNewer ? '99.0.0' : current,
    Buffer.alloc(isNewer ? 60_000_000 : 0),
    key,
  );
  host.publish(description);
  host.publish(application, { bytesPerSecond: 3_000_000 });
  if (options.has('--new-pages')) {
    const version = Math.floor(Date.now() / 1000);
    host.publish((await signedPages(readPages(join(root, 'dist/renderer')), { key, version })).files);
  }
  return { ...host, publicKey: key.publicKey };
}

/** The network of a company around the service, and what its computers know of it. */
async function openCompany(service: { bffUrl: string; gatewayUrl: string }) {
  const company = await openCompanyNetwork({ service, password: 'secret' });
  const certificate = join(root, '.local', 'company.pem');
  writeFileSync(certificate, `${connector?.ca ?? ''}${company.certificate}`);
  const { changeUrl, holdUrl } = company;
  console.log(`The service is reached through a company's proxy.
  Another network ${changeUrl}: open it while an answer comes, and the old connections fall silent.
  No streams      ${holdUrl}: from then on something on the way holds them back.
  A page          ${NEWS}: the application's browser has it through the proxy alone.`);
  return {
    VESKBRELL_AUTH_API_BASE_URL: company.bffUrl,
    VESKBRELL_CORE_GATEWAY_URL: company.gatewayUrl,
    HTTPS_PROXY: company.proxyUrl,
    HTTP_PROXY: company.proxyUrl,
    // Other systems keep their authorities where no command may add one.
    [platform === 'linux' ? 'SSL_CERT_FILE' : 'NODE_EXTRA_CA_CERTS']: certificate,
    // Sites of this computer.
    NO_PROXY: [FERRY_HOST, MOVING_HOST, CONNECTOR_HOST, SIGN_IN_HOST, shownAt].join(),
  };
}

const [program, core] = await Promise.all([chooseProgram(), findCore(), buildDist()]);
// Sites to browse, which no name server knows.
const ferry = core && (await openFerrySite());
const moving = core && (await openMovingSite());
const connector = core?.connectorSite;
// Where the service shows what others have made: on an origin of its own.
const shownAt = new URL(CORE_RENDERER_ORIGIN).host;
if (core) connector?.answerFor(shownAt, Number(new URL(core.gatewayUrl).port));
const led = [
  ferry && `MAP ${FERRY_HOST} 127.0.0.1:${ferry.port}`,
  moving && `MAP ${MOVING_HOST} 127.0.0.1:${moving.port}`,
  ...[CONNECTOR_HOST, SIGN_IN_HOST, shownAt].map(host => connector && `MAP ${host} 127.0.0.1:${connector.port}`),
].filter(Boolean);
const sites =
  led.length > 0
    ? [`--host-resolver-rules=${led.join(', ')}`, `--ignore-certificate-errors-spki-list=${connector?.keyDigest}`]
    : [];
const authority = join(root, '.local', 'connector.pem');
if (connector) writeFileSync(authority, connector.ca);
const releases = core && (await openReleases());
console.log(program.says);
if (core) console.log(core.welcome);
// A small Runner of our own, unless the environment names another one.
const runner = { VESKBRELL_LOCAL_RUNNER_DIR: join(root, 'stand-ins/runner'), ...env };
const environment = core
  ? {
      ...runner,
      VESKBRELL_AUTH_API_BASE_URL: core.bffUrl,
      VESKBRELL_CORE_GATEWAY_URL: core.gatewayUrl,
      VESKBRELL_SEARCH_BASE_URL: core.gatewayUrl,
      ...(releases && { VESKBRELL_UPDATE_SOURCE: releases.url, VESKBRELL_UPDATE_PUBLIC_KEY: releases.publicKey }),
      NODE_EXTRA_CA_CERTS: authority,
      ...(options.has('--company') && (await openCompany(core))),
      SITES_AT: JSON.stringify({
        ...(connector && { [ISSUER]: connector.signInUrl }),
        ...(ferry && { [`http://${FERRY_HOST}`]: `http://127.0.0.1:${ferry.port}` }),
      }),
    }
  : runner;
const code = await runUntilEnd(
  { ...program, options: [...program.options, ...sites] },
  [root, ...given.filter(argument => !options.has(argument))],
  environment,
);
ferry?.close();
moving?.close();
releases?.close();
await connector?.close();
await core?.close();
process.exit(code);
