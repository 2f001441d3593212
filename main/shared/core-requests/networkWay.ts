/**
 * Leads requests the way that a browser on this computer would take: through the system's proxy, and past certificates of
 * a company or an antivirus. Node knows neither by itself.
 */
import { subscribe } from 'node:diagnostics_channel';
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { untilAborted } from '../../../shared/untilAborted.ts';
import { NO_TUNNEL_CODE } from '../platform/lostAnswers.ts';

const SCHEMES: Readonly<Record<string, string>> = { PROXY: 'http://', HTTPS: 'https://' };
const NAMED_IN = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy', 'ALL_PROXY', 'all_proxy'];

/** The proxy as the environment names it, with its password: the platform tells none. Null where nobody knows one. */
export function withPassword({ protocol, host }: URL, launchedWith: (name: string) => string | null): URL | null {
  for (const name of NAMED_IN) {
    const place = (launchedWith(name) ?? '').replace(/^\w+:\/\//, '');
    // A "%" that begins no code stands for itself, as in "100%".
    const named = URL.parse(`${protocol}//${place.replace(/%(?![\da-f]{2})/gi, '%25')}`);
    if (named?.host === host && named.username !== '') return named;
  }
  return null;
}

/**
 * The proxy among the ways that the platform names, such as `SOCKS5 a:1080;PROXY b:8080;DIRECT`: the first way counts that
 * can be taken here. Null is the direct one.
 */
export function proxyAmong(ways: string, launchedWith: (name: string) => string | null): string | null {
  for (const way of ways.split(';')) {
    const [kind = '', place = ''] = way.trim().split(/\s+/);
    if (kind === 'DIRECT') return null;
    const scheme = SCHEMES[kind];
    const proxy = scheme && URL.parse(scheme + place);
    if (proxy) return (withPassword(proxy, launchedWith) ?? proxy).href;
  }
  return null;
}

/**
 * A proxy that hangs up before it has answered, as one whose own network is away: Node takes that for a line that broke, and
 * calls again without a pause or an end, hundreds of times a second. With a code that it doesn't know the request fails.
 */
export function failWithProxy(): void {
  subscribe('undici:client:connectError', message => {
    const { error } = message as { error: { code?: unknown } };
    if (error.code === 'UND_ERR_SOCKET') error.code = NO_TUNNEL_CODE;
  });
}

/** An authority that Node doesn't know. Nothing of the request has gone out: certificates come first. */
const UNKNOWN_AUTHORITY = /SELF_SIGNED|UNABLE_TO_/;
const isOfUnknownAuthority = (error: unknown): boolean =>
  error instanceof Error && UNKNOWN_AUTHORITY.test(String((error.cause as { code?: unknown } | undefined)?.code));

/** A system that searches for its proxy takes a second. */
const ASKED_AT_MOST_MS = 2_000;
const AUTHORITIES_HOLD_MS = 10 * 60_000;

export interface NetworkWayOptions {
  /** The ways to the service, as the platform names them. */
  ways(): Promise<string>;
  launchedWith(name: string): string | null;
  /** The addresses of this computer. With others than before, connections that are still open lead nowhere. */
  addresses(): string;
  /** Sends all requests of this process by that environment from now on, over new connections. Gives how to undo it. */
  sendBy(environment: Record<string, string>): () => void;
  /** Trusts the authorities of the system too. It may take half a minute. */
  trustSystem(): Promise<void>;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

export function createNetworkWay(options: NetworkWayOptions) {
  const { ways, launchedWith, addresses, sendBy, trustSystem, log, clock = systemClock } = options;
  let taken: { proxy: string | null; from: string | null } = { proxy: null, from: addresses() };
  let undo = () => {};
  let asked: Promise<void> | null = null;
  let trusted: Promise<boolean> | null = null;

  function take(proxy: string | null) {
    const from = addresses();
    if (proxy === taken.proxy && from === taken.from) return;
    if (proxy !== taken.proxy) log.info(proxy ? 'The service is reached through a proxy.' : 'No proxy is used.');
    taken = { proxy, from };
    undo();
    const through = proxy ?? 'http://localhost';
    undo = sendBy({
      http_proxy: through,
      https_proxy: through,
      no_proxy: proxy ? 'localhost,127.0.0.1' : '*',
    });
  }

  /** Learns the way anew, since a laptop may have changed its network. Nobody waits long for a system that doesn't answer. */
  function look(): Promise<void> {
    if (asked) return asked;
    const answered = new AbortController();
    const answer = ways()
      .then(named => take(proxyAmong(named, launchedWith)))
      .catch(error => log.warn(`The way to the service is not known: ${messageOf(error)}`))
      .finally(() => {
        asked = null;
        answered.abort();
      });
    asked = Promise.race([answer, pause(clock, ASKED_AT_MOST_MS, answered.signal)]);
    return asked;
  }

  /** False when they could not be read. */
  function trust(): Promise<boolean> {
    if (trusted) return trusted;
    trusted = trustSystem().then(
      () => true,
      error => {
        log.warn(`The system's certificate authorities could not be read: ${messageOf(error)}`);
        return false;
      },
    );
    // Some are added while the application runs. Before a hotel's sign-in page every request comes here.
    void trusted.then(() => clock.after(AUTHORITIES_HOLD_MS, () => void (trusted = null)));
    return trusted;
  }

  return {
    look,
    /** Connections from before a sleep are dead, and look open: none of them is used again. */
    renew: () => void (taken = { ...taken, from: null }),
    /** From now on all requests of `target` go this way. */
    install(target: { fetch: Fetch }): void {
      const send = target.fetch;
      target.fetch = async (input, init) => {
        await look();
        try {
          return await send(input, init);
        } catch (error) {
          if (!isOfUnknownAuthority(error)) throw error;
          const isTrusted = await (init?.signal ? untilAborted(trust(), init.signal) : trust());
          if (!isTrusted) throw error;
          return send(input, init);
        }
      };
    },
  };
}
