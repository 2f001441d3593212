import type { Log } from '../../shared/log.ts';
import { LOCAL_ARTIFACT_SCHEME } from '../previews/local/localArtifactMounts.ts';
import type { Partition, SchemeHandler } from '../shared/platform/partition.ts';
import { createPageFiles, type PageSource } from '../updates/pageFiles.ts';
import { createAppSessionMediaRequestGuard } from '../viewers/appMediaGuard.ts';
import { desktopRendererCsp, withPolicyHeader } from './contentSecurityPolicy.ts';
import { configurePermissionHandlers, type PermissionOptions } from './permissionHandlers.ts';

export interface MainPartitionOptions extends PermissionOptions {
  log: Pick<Log, 'info' | 'warn'>;
  pages: PageSource;
  isPackaged: boolean;
  /** The development server, when the pages come from there. */
  devOrigin: string | null;
  /** Parts of answers, which the pages frame. */
  localSandboxes: SchemeHandler;
}

/** Everything that the main window's session needs before its first page loads. */
export function setUpMainPartition(partition: Partition, options: MainPartitionOptions): void {
  const { pages, isPackaged, devOrigin, localSandboxes } = options;
  const policy = desktopRendererCsp(isPackaged, [], devOrigin);
  partition.serve('app', createPageFiles({ source: pages, policy }));
  partition.serve(LOCAL_ARTIFACT_SCHEME, localSandboxes);
  partition.changePageHeaders(headers => withPolicyHeader(headers, policy));
  configurePermissionHandlers(partition, options);
  partition.blockRequests(createAppSessionMediaRequestGuard(options.log));
  // What a page has made itself, as a table for a spreadsheet. Previews in its frames have another origin.
  partition.decideDownloads(
    ({ address }) => address.startsWith('blob:') && options.isTrustedRendererUrl(address.slice(5)),
  );
}
