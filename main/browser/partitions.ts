/** Where the sites of an account keep what they store. Nothing else of the application uses these partitions. */
import { createHash } from 'node:crypto';
import { isAllowedBrowserSubresource } from '../../core-contracts/browser/browserUrlPolicy.ts';
import type { BrowserIdentity, PageDownload, PageRequest, Partition } from '../shared/platform/partition.ts';
import type { BrowserCore } from './browserCore.ts';
import { pageOf, tierOf } from './browserTab.ts';

export const IN_APP_BROWSER_PARTITION_PREFIX = 'vesk-browser-v1';

export function inAppBrowserPartition(accountKey: string | null, persist: boolean): string {
  if (accountKey === null) return `${IN_APP_BROWSER_PARTITION_PREFIX}-signed-out`;
  const id = createHash('sha256').update(`in-app-browser-partition:${accountKey}`).digest('hex').slice(0, 24);
  return `${persist ? 'persist:' : ''}${IN_APP_BROWSER_PARTITION_PREFIX}-${id}`;
}

/** Hardened: it refuses permissions, devices and pictures of the screen. */
export type OpenPartition<P extends Partition> = (row: { name: string; admits(request: PageRequest): boolean }) => P;

export interface PartitionsOptions<P extends Partition> {
  core: BrowserCore;
  openPartition: OpenPartition<P>;
  identityOf(defaultUserAgent: string): BrowserIdentity | null;
  onWillDownload(download: PageDownload): boolean;
}

export function createPartitions<P extends Partition>(options: PartitionsOptions<P>) {
  const { core } = options;
  const { state } = core;
  const opened = new Map<string, P>();

  /** A request without a tab, as a worker sends it, is held to the strictest rule that any tab of these is held to. */
  function tierOfContents(id: number | undefined) {
    const tab = id === undefined ? null : state.tabs.find(one => pageOf(one)?.id === id);
    if (tab) return tierOf(tab);
    return state.tabs.some(one => tierOf(one) === 'vesk_driven') ? 'vesk_driven' : 'user_opened';
  }

  function open(name: string): P {
    let partition = opened.get(name);
    if (!partition) {
      partition = options.openPartition({
        name,
        admits: ({ url, webContentsId }) =>
          isAllowedBrowserSubresource(url, tierOfContents(webContentsId), core.policy),
      });
      partition.decideDownloads(options.onWillDownload);
      const identity = options.identityOf(partition.defaultUserAgent());
      if (identity) partition.present(identity);
      opened.set(name, partition);
    }
    return partition;
  }

  const current = () => open(inAppBrowserPartition(state.account ?? null, state.settings.persistSession));

  return {
    current,
    opened: (account: string | null, persist: boolean) => opened.get(inAppBrowserPartition(account, persist)) ?? null,
    /** All that an account has. */
    of: (account: string | null): P[] =>
      [...new Set([inAppBrowserPartition(account, true), inAppBrowserPartition(account, false)])].map(open),
  };
}
