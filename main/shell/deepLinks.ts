import type { Log } from '../../shared/log.ts';

export const DEEP_LINK_SCHEME = 'veskbrell';

/** The link that the system put among the arguments of a launch, if any. */
export const deepLinkAmong = (args: readonly string[]): string | null =>
  args.find(arg => arg.trim().toLowerCase().startsWith(`${DEEP_LINK_SCHEME}:`)) ?? null;

/** Who knows the sign-in callback and refuses every other link. */
export interface DeepLinkReceiver {
  handleDeepLink(link: string): { success: boolean; error?: string };
}

/** Keeps links until the window stands, then hands them over in the order in which they came. */
export function createDeepLinks(log: Pick<Log, 'warn'>) {
  let receiver: DeepLinkReceiver | null = null;
  let early: string[] = [];

  // A link can carry a sign-in code: no line here holds any of it.
  const hand = (to: DeepLinkReceiver, link: string) => {
    let error: string | undefined;
    try {
      const answer = to.handleDeepLink(link);
      if (answer.success) return;
      error = answer.error;
    } catch {
      // The links behind it must still arrive.
    }
    log.warn(`Deep link ignored: ${error || 'unknown error'}`);
  };

  return {
    handleDeepLink(sent: string | null) {
      const link = sent?.trim();
      if (!link) return;
      if (receiver) hand(receiver, link);
      else early.push(link);
    },
    /** To be called once the main window is bootstrapped. */
    deliverTo(hub: DeepLinkReceiver) {
      receiver = hub;
      const links = early;
      early = [];
      for (const link of links) hand(hub, link);
    },
  };
}
