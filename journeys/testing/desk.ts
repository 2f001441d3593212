import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLocalCore, type LocalCoreOptions } from '../../stand-ins/core/localCore.ts';
import { type LaunchOptions, launch } from './launch.ts';

/** A computer with the application, and the Core that it reaches. What a start leaves, the next one finds. */
export async function setUpDesk(options?: LocalCoreOptions) {
  const core = await createLocalCore(options);
  const folder = mkdtempSync(join(tmpdir(), 'journey-'));
  const addresses = {
    VESKBRELL_AUTH_API_BASE_URL: core.bffUrl,
    VESKBRELL_CORE_GATEWAY_URL: core.gatewayUrl,
    VESKBRELL_SEARCH_BASE_URL: core.gatewayUrl,
  };
  return {
    core,
    folder,
    start: ({ env, ...more }: Omit<LaunchOptions, 'folder'> = {}) =>
      launch({ ...more, folder, env: { ...addresses, ...env } }),
    async [Symbol.asyncDispose]() {
      await core.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
