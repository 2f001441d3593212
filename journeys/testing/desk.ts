import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { CORE_RENDERER_ORIGIN } from '../../core-contracts/previews/origins.ts';
import { createLocalCore, type LocalCoreOptions } from '../../stand-ins/core/localCore.ts';
import { endRunner } from '../../stand-ins/runner/dataFolder.ts';
import { type LaunchOptions, launch } from './launch.ts';

/** A computer with the application, and the Core that it reaches. What a start leaves, the next one finds. */
export async function setUpDesk(options?: LocalCoreOptions) {
  const core = await createLocalCore(options);
  // Who waits for an answer has it at once. Where something is to happen meanwhile, a test asks for the usual pace.
  core.runs.pace(1_000);
  const folder = mkdtempSync(join(tmpdir(), 'journey-'));
  const addresses = {
    VESKBRELL_AUTH_API_BASE_URL: core.bffUrl,
    VESKBRELL_CORE_GATEWAY_URL: core.gatewayUrl,
    VESKBRELL_SEARCH_BASE_URL: core.gatewayUrl,
    VESKBRELL_LOCAL_RUNNER_DIR: resolve(import.meta.dirname, '../../stand-ins/runner'),
  };
  const secureSites = { [new URL(CORE_RENDERER_ORIGIN).host]: Number(new URL(core.gatewayUrl).port) };
  const runnerFolder = join(folder, 'user-data', 'local-runner');
  return {
    core,
    folder,
    /** Of the Local Runner: its switches and journal. */
    runnerFolder,
    /** With a folder of its own it is another computer. */
    start: ({ env, ...more }: LaunchOptions = {}) =>
      launch({ secureSites, folder, ...more, env: { ...addresses, ...env } }),
    async [Symbol.asyncDispose]() {
      await core.close();
      // It outlives an application that was killed.
      endRunner(runnerFolder);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
