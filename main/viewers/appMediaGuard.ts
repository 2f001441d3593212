import type { Log } from '../../shared/log.ts';
import type { PageRequest, RequestFilter } from '../shared/platform/partition.ts';

export const isAppWindowMediaRequest = ({ resourceType }: PageRequest): boolean => resourceType === 'media';

/**
 * Sound and films are never decoded in the main window, whatever frame wants that: the policy of its page does not govern
 * the frames of others. An address can carry a token, so the log names its scheme only.
 */
export const createAppSessionMediaRequestGuard =
  (log: Pick<Log, 'warn'>): RequestFilter =>
  request => {
    if (!isAppWindowMediaRequest(request)) return false;
    const scheme = URL.parse(request.url)?.protocol ?? 'unknown';
    log.warn(
      `Refused a media request in the app window (${scheme}); audio / video are not played inside the app (SEC-D).`,
    );
    return true;
  };
