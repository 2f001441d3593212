/** A live session that asks for the camera, while `/camera` goes on in a chat. */
import { liveConsentRoutes } from '../../../core-contracts/approvals/liveConsentRoutes.ts';
import type { Core } from '../core.ts';
import { iso } from '../server/accounts.ts';
import { notFound, ok, serve, stream } from '../server/handlers.ts';

export function liveConsentHandlers({ accounts, runs, clock }: Core) {
  const runOf = (userId: string, isIt: (run: { runId: string; conversationId: string }) => boolean) =>
    runs.of(userId).find(({ run, script }) => script === 'camera' && !run.terminalEventType && isIt(run));
  return serve(liveConsentRoutes, accounts.signedIn, {
    stream({ account, values: { conversationId }, gone }) {
      const found = runOf(account.userId, run => run.conversationId === conversationId);
      return stream({ 'content-type': 'text/event-stream', 'cache-control': 'no-store' }, async write => {
        write(': open\n\n');
        const event = found && {
          type: 'vesk_live_preview.guidance_event',
          guidanceId: `consent-${found.run.runId}`,
          eventType: 'permission_request',
          status: 'requires_permission',
          requiresConsent: true,
          consentKinds: ['camera'],
          occurredAt: iso(clock.now()),
          message: /\p{Script=Han}/u.test(found.asked.userText)
            ? '看看你面前的植物。'
            : 'To look at the plant before you.',
        };
        if (event) write(`data: ${JSON.stringify(event)}\n\n`);
        const over = Promise.withResolvers<void>();
        gone.addEventListener('abort', () => over.resolve(), { once: true });
        await over.promise;
      });
    },
    decide({ account, body: { guidanceId, decision } }) {
      const found = runOf(account.userId, run => `consent-${run.runId}` === guidanceId);
      if (!found) return notFound('guidance');
      runs.reported(found.run.runId, String(decision));
      return ok({ decision: { decision: decision === 'granted' ? 'desktop_local_allowed' : 'blocked' } });
    },
  });
}
