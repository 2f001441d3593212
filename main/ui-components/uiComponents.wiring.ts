import { join } from 'node:path';
import { app, session } from 'electron';
import { UI_LIBS_SCHEME } from '../../core-contracts/ui-components/libraries.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import { partitionOf } from '../shared/platform/partition.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { createUiTilesFetch } from './basemapTiles.ts';
import { createUiLibsDiskCache, UI_LIBS_CACHE_DIR } from './libraryCache.ts';
import { createUiLibsBridge } from './libraryFetch.ts';
import { createUiLibsProtocolHandler } from './libraryScheme.ts';

/** What charts, diagrams and maps in replies are drawn with. */
export function openDesktopUiComponents({ userToken }: { userToken(): string }) {
  const coreBaseUrl = CORE_REQUEST_BASES.gateway;
  const fetchTile = createUiTilesFetch({ coreBaseUrl, token: userToken });
  const serve = () =>
    partitionOf(session.defaultSession).serve(UI_LIBS_SCHEME, createUiLibsProtocolHandler(fetchFile, fetchTile));
  const fetchFile = createUiLibsDiskCache({
    dir: join(app.getPath('userData'), UI_LIBS_CACHE_DIR),
    fetchFile: createUiLibsBridge({ coreBaseUrl }),
    log: logger.of('ui-libs'),
    onManifest: () => void serve(),
  });
  return {
    handlers: withoutEvent({ 'uiLibs:fetch': (path: unknown) => fetchFile(String(path)) }),
    start: () => void serve(),
  };
}
