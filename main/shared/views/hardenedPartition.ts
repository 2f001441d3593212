import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { type OwnedSession, type PageRequest, type Partition, partitionOf } from '../platform/partition.ts';

/**
 * The proxy of pages that have no network. Nothing listens there: what the filter of requests does not see, such as a
 * connection made ahead, ends at it.
 */
export const DEAD_PROXY = 'socks5://127.0.0.1:9';

/** One kind of page that is not trusted. All that differs between them stands in such a row. */
export interface UntrustedPartition {
  /** In memory, unless it begins with `persist:`. Shared with nothing else. */
  name: string;
  /** Asked for each request as things stand at that moment. All others are refused. */
  admits(request: PageRequest): boolean;
  /** The log's line about a refused request, if it deserves one. It never names the address. */
  refusal?: string;
  /** Sends everything that way, such as to a proxy that is not there. */
  proxy?: string;
}

export interface HardenedPartition<Session extends OwnedSession> extends Partition {
  /** For the preferences of the views. */
  readonly session: Session;
  /** Before the next page opens there: waits for a wipe that still runs. */
  ready(): Promise<void>;
  /** `closed` is awaited first: until its last moment a page can store something. */
  wipe(closed?: Promise<unknown>): Promise<boolean>;
}

export interface PartitionMaker<Session extends OwnedSession> {
  /** Without a cache of requests, unless it is kept on disk. */
  createSession(name: string): Session;
  isPackaged: boolean;
  log: Pick<Log, 'info'>;
  clock?: Clock;
}

const WIPE_HOLDS_OPEN_MS = 2000;
/** A page that never closes, or a wipe that never ends, must not hold up all later ones. */
const CLOSING_HOLDS_WIPE_MS = 10_000;
const WIPE_MAX_MS = 10_000;

/** A PDF as a file to save, under its own name. What could show it is a plugin, and without that its page stays empty. */
export function asFile(headers: Record<string, string[]>): Record<string, string[]> {
  const nameOf = (wanted: string) => Object.keys(headers).find(name => name.toLowerCase() === wanted);
  const type = headers[nameOf('content-type') ?? '']?.at(-1) ?? '';
  if (!/^application\/pdf\b/i.test(type)) return headers;
  const disposition = nameOf('content-disposition') ?? 'Content-Disposition';
  const [given = ''] = headers[disposition] ?? [];
  return { ...headers, [disposition]: [given.replace(/^[^;]*/, 'attachment')] };
}

/**
 * Refuses permissions, devices, pictures of the screen and downloads, and all requests that its row does not admit. Keep
 * what it answers: a second one of the same name would test each request twice.
 */
export function hardenPartition<Session extends OwnedSession>(
  row: UntrustedPartition,
  { createSession, isPackaged, log, clock = systemClock }: PartitionMaker<Session>,
): HardenedPartition<Session> {
  const session = createSession(row.name);
  const partition = partitionOf(session);
  partition.decidePermissions({ check: () => false, request: () => false });
  partition.decideDownloads(() => false);
  partition.changePageHeaders(asFile);
  session.setSpellCheckerEnabled(false);
  if (row.proxy) partition.sendThrough(row.proxy);
  partition.blockRequests(request => {
    // The developer tools load their own pages within the partition that they look at.
    if (!isPackaged && request.url.startsWith('devtools:')) return false;
    if (row.admits(request)) return false;
    if (row.refusal) log.info(row.refusal);
    return true;
  });

  let wiping = Promise.resolve(true);
  return {
    ...partition,
    session,
    wipe(closed = Promise.resolve()) {
      const isClosed = Promise.race([closed.catch(() => {}), pause(clock, CLOSING_HOLDS_WIPE_MS)]);
      // One after the other: so each also waits for the pages that those before it waited for.
      wiping = Promise.all([isClosed, wiping]).then(() =>
        Promise.race([partition.wipe(), pause(clock, WIPE_MAX_MS).then(() => false)]),
      );
      return wiping;
    },
    async ready() {
      await Promise.race([wiping, pause(clock, WIPE_HOLDS_OPEN_MS)]);
    },
  };
}
