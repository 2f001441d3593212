import type { Log } from '../../shared/log.ts';
import type { Partition, PermissionAsker } from '../shared/platform/partition.ts';

/** What the window's own page may do without asking a person. Everything else is refused. */
export const TRUSTED_RENDERER_PERMISSIONS: ReadonlySet<string> = new Set([
  'display-capture',
  'notifications',
  'clipboard-sanitized-write',
]);

/** Whether the microphone is open for the window's page at this moment. */
export interface MediaGate {
  allowMediaRequest(asked: { trustedSource: boolean; isMainFrame: boolean; mediaTypes: readonly string[] }): boolean;
  allowMediaCheck(asked: { trustedSource: boolean; mediaType?: string | undefined }): boolean;
}

export interface PermissionOptions {
  /** Null while nothing may record. */
  mediaGate(): MediaGate | null;
  mainPage(): object | null;
  isTrustedRendererUrl(url: string): boolean;
  log: Pick<Log, 'info'>;
}

export function configurePermissionHandlers(
  partition: Pick<Partition, 'decidePermissions'>,
  { mainPage, isTrustedRendererUrl, mediaGate, log }: PermissionOptions,
): void {
  function isTrustedSource({ page, address, isMainFrame }: PermissionAsker): boolean {
    if (!page || page !== mainPage() || !isMainFrame) return false;
    return isTrustedRendererUrl(address === '' || address === 'file://' ? page.getURL() : address);
  }
  const isAllowed = (permission: string, asker: PermissionAsker) =>
    TRUSTED_RENDERER_PERMISSIONS.has(permission) && isTrustedSource(asker);

  function isMediaAllowed(asker: PermissionAsker, isRequest: boolean): boolean {
    const { isMainFrame, mediaTypes = [] } = asker;
    const trustedSource = isTrustedSource(asker);
    return (
      (isRequest
        ? mediaGate()?.allowMediaRequest({ trustedSource, isMainFrame, mediaTypes })
        : mediaGate()?.allowMediaCheck({ trustedSource, mediaType: mediaTypes[0] })) === true
    );
  }

  partition.decidePermissions({
    check: (permission, asker) =>
      permission === 'media' ? isMediaAllowed(asker, false) : isAllowed(permission, asker),
    request(permission, asker) {
      const allowed = permission === 'media' ? isMediaAllowed(asker, true) : isAllowed(permission, asker);
      log.info(`Permission request ${permission} from ${asker.address || 'unknown'} => ${allowed ? 'allow' : 'deny'}`);
      return allowed;
    },
  });
}
