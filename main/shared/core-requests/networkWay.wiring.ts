import { setDefaultResultOrder } from 'node:dns';
import { setGlobalProxyFromEnv } from 'node:http';
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { networkInterfaces } from 'node:os';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { Worker } from 'node:worker_threads';
import { app, session } from 'electron';
import { logger } from '../platform/logger.ts';
import { launchedWith } from '../platform/processEnvironment.ts';
import { onWake } from '../processWide.wiring.ts';
import { CORE_GATEWAY_BASE_URL } from './coreAddresses.ts';
import { createNetworkWay, failWithProxy, withPassword } from './networkWay.ts';

/** Called once, before anything else wraps how requests are sent. */
export function installNetworkWay(): void {
  // By itself Node gives up each address after a quarter of a second: too soon for one on another continent.
  setDefaultAutoSelectFamilyAttemptTimeout(2_500);
  setDefaultResultOrder('ipv4first');
  failWithProxy();
  const way = createNetworkWay({
    async ways() {
      await app.whenReady();
      return session.defaultSession.resolveProxy(CORE_GATEWAY_BASE_URL);
    },
    launchedWith,
    addresses: () =>
      Object.values(networkInterfaces())
        .flatMap(found => found ?? [])
        .map(({ address }) => address)
        .join(),
    sendBy: setGlobalProxyFromEnv,
    async trustSystem() {
      const system = await systemAuthorities();
      setDefaultCACertificates([...getCACertificates('bundled'), ...getCACertificates('extra'), ...system]);
    },
    log: logger.of('network'),
  });
  way.install(globalThis);
  onWake(way.renew);
  // Pages of others go through the same proxy. Asked once more for the same request, the password was wrong.
  app.on('login', (event, _page, { firstAuthAttempt }, { isProxy, host, port }, answer) => {
    const proxy = isProxy && firstAuthAttempt && withPassword(new URL(`http://${host}:${port}`), launchedWith);
    if (!proxy) return;
    event.preventDefault();
    answer(decodeURIComponent(proxy.username), decodeURIComponent(proxy.password));
  });
  // Before anybody waits for it.
  void way.look();
}

/** On some computers reading them takes half a minute, so it happens beside everything else. */
function systemAuthorities(): Promise<string[]> {
  const read = `
    const { parentPort } = require('node:worker_threads');
    parentPort.postMessage(require('node:tls').getCACertificates('system'));
  `;
  return new Promise((resolve, reject) => {
    const worker = new Worker(read, { eval: true });
    worker.once('message', resolve);
    worker.once('error', reject);
    worker.once('exit', () => reject(new Error('The thread has ended.')));
    worker.unref();
  });
}
