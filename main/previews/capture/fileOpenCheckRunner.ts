/** Opens files in a window that nobody sees, one at a time: what their pages ask for is counted for the one that is open. */
import { pathToFileURL } from 'node:url';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { OutcomeListener } from '../../shared/platform/partition.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import type { PageRules } from '../../shared/views/watchedPage.ts';
import {
  FileOpenCheckCollector,
  type FileOpenCheckOptions,
  type FileOpenObservation,
  LOCAL_RUNNER_FILE_OPEN_CHECK_LIMITS,
} from './fileOpenCheck.ts';
import type { HiddenPage } from './hiddenPage.ts';

export const FILE_OPEN_CHECK_PARTITION = 'vesk-file-open-check-v1';
const SIZE = { width: 1280, height: 800 };

export interface FileOpenCheckRunnerOptions {
  openPartition(row: UntrustedPartition): {
    wipe(closed?: Promise<unknown>): Promise<unknown>;
    ready(): Promise<void>;
    watchOutcomes(listener: OutcomeListener): () => void;
  };
  openPage(size: typeof SIZE, rules: PageRules): Pick<HiddenPage, 'page'>;
  clock?: Clock;
}

export function createFileOpenCheckRunner({
  openPartition,
  openPage,
  clock = systemClock,
}: FileOpenCheckRunnerOptions) {
  let partition: ReturnType<typeof openPartition> | null = null;
  let current: FileOpenCheckCollector | null = null;
  let stop: PromiseWithResolvers<void> | null = null;
  let queue: Promise<unknown> = Promise.resolve();

  const partitionOf = () => {
    if (partition) return partition;
    partition = openPartition({
      name: FILE_OPEN_CHECK_PARTITION,
      admits: ({ url }) => current?.admit(url) ?? false,
    });
    partition.watchOutcomes(({ url }, outcome) => {
      if ('error' in outcome) current?.noteError(url);
    });
    return partition;
  };

  async function look(of: Parameters<FileOpenCheckOptions['observe']>[0]): Promise<FileOpenObservation> {
    const { ready, wipe } = partitionOf();
    await ready();
    const collector = new FileOpenCheckCollector(of.realRoot);
    const stopped = Promise.withResolvers<void>();
    // It stays where it is; what its frames load is counted like the rest.
    const { page } = openPage(SIZE, { mayNavigate: (_address, isMainFrame) => !isMainFrame });
    current = collector;
    stop = stopped;
    try {
      page.page.on('console-message', ({ level }) => collector.noteConsole(level));
      const load = page.load(pathToFileURL(of.entry).href).then(
        () => true,
        () => false,
      );
      const late = Promise.race([stopped.promise, pause(clock, LOCAL_RUNNER_FILE_OPEN_CHECK_LIMITS.loadMs)]);
      const loaded = await Promise.race([load, late.then(() => false)]);
      if (loaded) await Promise.race([stopped.promise, pause(clock, of.settleMs)]);
      const title = loaded && page.isLive() ? page.page.getTitle() : null;
      return { loaded, title, ...collector.counts };
    } finally {
      current = null;
      stop = null;
      void wipe(page.close());
    }
  }

  return {
    observe(of: Parameters<FileOpenCheckOptions['observe']>[0]): Promise<FileOpenObservation> {
      const seen = queue.then(() => look(of));
      queue = seen.catch(() => {});
      return seen;
    },
    /** Ends the waits of the check that is at work: it answers what it has seen. */
    cancelAll: () => stop?.resolve(),
  };
}
