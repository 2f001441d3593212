/** The browser of a computer, watched and driven from a page of this Core: `/watch`. */
import { randomBytes } from 'node:crypto';
import { RUNNER_BROWSER_FRAMES_PATH } from '../../../core-contracts/browser/browserFramePushContracts.ts';
import { routes } from '../../../core-contracts/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { anyone, ok, Reply, refuse, serve } from '../server/handlers.ts';
import { watchPage } from './watchPage.ts';

const pushed = routes('gateway', { frames: { methods: ['POST'], path: RUNNER_BROWSER_FRAMES_PATH as `/${string}` } });
const watchRoutes = routes('bff', {
  page: { methods: ['GET'], path: '/watch' },
  state: { methods: ['GET'], path: '/watch/state' },
  act: { methods: ['POST'], path: '/watch/act' },
});

/** Who has not asked for so long watches no more. */
const WATCHES_FOR_MS = 5_000;
const MAX_FPS = 8;
const PRESENCE_SECONDS = 5;
/** Another site's page cannot send it. */
const OWN_HEADER = 'x-watch';

export type WatchedBrowser = ReturnType<typeof openWatchedBrowser>;

/** Those of all computers, by device. */
export function openWatchedBrowsers(of: { clock: Clock }) {
  const all = new Map<string, WatchedBrowser>();
  let latest = openWatchedBrowser(of);
  return {
    find: (deviceId: string) => all.get(deviceId) ?? null,
    pushed(deviceId: string, body: JsonRecord) {
      latest = all.get(deviceId) ?? openWatchedBrowser(of);
      all.set(deviceId, latest);
      return latest.pushed(body);
    },
    /** The one that reported last is that of `/watch`. */
    latest: () => latest,
  };
}

function openWatchedBrowser({ clock }: { clock: Clock }) {
  const sessionId = `browser_session_${randomBytes(16).toString('hex')}`;
  let tabs: unknown[] = [];
  const frames = new Map<string, JsonRecord>();
  let deliveries: JsonRecord[] = [];
  let seenAt = Number.NEGATIVE_INFINITY;
  let pushedAt = Number.NEGATIVE_INFINITY;
  let seq = 0;
  return {
    isThere: () => clock.now() - pushedAt < 3 * PRESENCE_SECONDS * 1_000,
    pushed(body: JsonRecord) {
      pushedAt = clock.now();
      tabs = Array.isArray(body['tabs']) ? body['tabs'] : [];
      for (const frame of Array.isArray(body['frames']) ? body['frames'] : []) {
        if (isRecord(frame)) frames.set(String(frame['tabId']), frame);
      }
      const isWatched = clock.now() - seenAt < WATCHES_FOR_MS;
      const due = deliveries.slice(0, 32);
      deliveries = deliveries.slice(due.length);
      return {
        accepted: isWatched,
        ...(!isWatched && { reason: 'no_viewer' }),
        viewers: isWatched ? 1 : 0,
        maxFps: isWatched ? MAX_FPS : 0,
        presenceSeconds: PRESENCE_SECONDS,
        deliveries: due,
      };
    },
    state() {
      seenAt = clock.now();
      const active = tabs.find(tab => isRecord(tab) && tab['active'] === true);
      return { tabs, frame: isRecord(active) ? (frames.get(String(active['tabId'])) ?? null) : null };
    },
    /** What a viewer does: it goes out with the answer to the next push. */
    deliver(wish: JsonRecord) {
      deliveries.push({ ...wish, sessionId, ...(wish['kind'] === 'input' && { seq: ++seq }) });
    },
  };
}

export function watchedBrowserHandlers({ devices, watchedBrowsers }: Core) {
  return [
    ...serve(pushed, devices.signed, {
      frames: ({ device, body }) => ok(watchedBrowsers.pushed(device.deviceId, body)),
    }),
    ...serve(watchRoutes, anyone, {
      page: () => new Reply(200, watchPage, { 'content-type': 'text/html; charset=utf-8', 'x-frame-options': 'DENY' }),
      state: ({ headers }) =>
        headers[OWN_HEADER] ? ok(watchedBrowsers.latest().state()) : refuse(403, 'watch_refused', 'Open /watch.'),
      act({ headers, body }) {
        if (!headers[OWN_HEADER]) return refuse(403, 'watch_refused', 'Open /watch.');
        watchedBrowsers.latest().deliver(body);
        return ok();
      },
    }),
  ];
}
