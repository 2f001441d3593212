/** The extension in the person's own browser: it is there soon after a code was asked for, and works for `/website`. */
import { BROWSER_EXTENSION_HOST_KIND, browserExtensionRoutes } from '../../../core-contracts/browser/extension.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { SITE_PICTURE } from './sessionPages.ts';

const TYPED_AFTER_MS = 3_000;
const CODE_HOLDS_MS = 10 * 60_000;
const SITE = 'museum.example';
const PAGE = { url: `https://${SITE}/`, title: 'City Museum' };

interface Paired {
  hostId: string;
  at: number;
  revoked: string[];
}

export function browserExtensionHandlers({ accounts, records, runs, clock }: Core) {
  const paired = records.listed<Paired>('browser-extensions');
  const hostOf = (userId: string) => {
    const found = paired.get(userId);
    return found && clock.now() - found.at >= TYPED_AFTER_MS ? found : null;
  };
  /** The run that works there now. */
  const workOf = (userId: string) =>
    runs.of(userId).find(({ run, script }) => script === 'website' && !run.terminalEventType);

  return serve(browserExtensionRoutes, accounts.signedIn, {
    pairing({ account, headers }) {
      paired.put(account.userId, { hostId: hex('browser_host'), at: clock.now(), revoked: [] });
      const expiresAt = iso(clock.now() + CODE_HOLDS_MS);
      return ok({ code: 'KM4T-9ZQP', expiresAt, coreOrigin: `http://${headers.host}` });
    },
    hosts({ account }) {
      const host = hostOf(account.userId);
      if (!host) return ok({ hosts: [], selectedHostId: null });
      const work = workOf(account.userId);
      const activity = { runId: work?.run.runId ?? null, takenOver: false, awaitingConfirmation: false };
      const capabilities = { sitePermission: 'per_site', tools: ['browser.click'], screenshot: true, frames: true };
      return ok({
        hosts: [
          {
            hostId: host.hostId,
            kind: BROWSER_EXTENSION_HOST_KIND,
            label: 'Chrome on the laptop',
            browser: 'chrome',
            extensionVersion: '1.12.3',
            state: 'online',
            createdAt: iso(host.at),
            lastSeenAt: iso(clock.now()),
            capabilities: { ...capabilities, tabGrants: true },
            activity: { ...activity, ...(work ? PAGE : { url: null, title: null }) },
          },
        ],
        selectedHostId: host.hostId,
      });
    },
    frame({ account, values }) {
      if (hostOf(account.userId)?.hostId !== values.browserHostId) return notFound('browser_host');
      const picture = { mimeType: 'image/webp', data: SITE_PICTURE, width: 960, height: 600 };
      return ok({ frame: { ...picture, ...PAGE, capturedAt: iso(clock.now()) } });
    },
    tabGrants({ account, values: { conversationId } }) {
      const host = hostOf(account.userId);
      const work = runs
        .of(account.userId)
        .find(one => one.script === 'website' && one.run.conversationId === conversationId);
      if (!host || !work) return ok({ grants: [] });
      const grantId = `browser_grant_${work.run.runId
        .replace(/[^a-f0-9]/g, '')
        .padEnd(32, '0')
        .slice(0, 32)}`;
      const isRevoked = host.revoked.includes(grantId);
      const at = work.run.createdAt;
      return ok({
        grants: [
          {
            grantId,
            hostId: host.hostId,
            conversationId,
            tabRef: 't12',
            windowId: 1,
            site: SITE,
            origins: [`https://${SITE}`],
            state: isRevoked ? 'revoked' : 'active',
            pauseReason: null,
            revokeReason: isRevoked ? 'user_revoked' : null,
            controlEpoch: 1,
            documentEpoch: 1,
            ...PAGE,
            createdAt: at,
            lastActionAt: at,
            revokedAt: isRevoked ? iso(clock.now()) : null,
          },
        ],
      });
    },
    revokeTabGrant({ account, values }) {
      const host = hostOf(account.userId);
      if (!host) return notFound('browser_grant');
      paired.put(account.userId, { ...host, revoked: [...host.revoked, values.browserGrantId] });
      return ok();
    },
  });
}
