import type { Log } from '../../shared/log.ts';
import type { Partition, PermissionAsker } from '../shared/platform/partition.ts';

/** What the window's own page may do without asking a person. Everything else is refused. */
export const TRUSTED_RENDERER_PERMISSIONS: ReadonlySet<string> = new Set([
  'display-capture',
  'notifications',
  'clipboard-sanitized-write',
]);

export interface PermissionOptions {
  mainPage(): object | null;
  isTrustedRendererUrl(url: string): boolean;
  log: Pick<Log, 'info'>;
}

export function configurePermissionHandlers(
  partition: Pick<Partition, 'decidePermissions'>,
  { mainPage, isTrustedRendererUrl, log }: PermissionOptions,
): void {
  function isTrustedSource({ page, address, isMainFrame }: PermissionAsker): boolean {
    if (!page || page !== mainPage() || !isMainFrame) return false;
    return isTrustedRendererUrl(address === '' || address === 'file://' ? page.getURL() : address);
  }
  const isAllowed = (permission: string, asker: PermissionAsker) =>
    TRUSTED_RENDERER_PERMISSIONS.has(permission) && isTrustedSource(asker);

  partition.decidePermissions({
    check: isAllowed,
    request(permission, asker) {
      const allowed = isAllowed(permission, asker);
      log.info(`Permission request ${permission} from ${asker.address || 'unknown'} => ${allowed ? 'allow' : 'deny'}`);
      return allowed;
    },
  });
}
