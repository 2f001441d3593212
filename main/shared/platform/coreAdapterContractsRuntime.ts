/**
 * Six readers and rules of Core's contract, which the main process takes from a file of the application. It is loaded at
 * the first use: without it the features that need it fail, and not the start.
 */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

type Contracts = typeof import('../../../core-contracts/domains/contracts.ts');

const NAMES = [
  'getVeskUseGuardDecision',
  'normalizeBrowserDispatchMode',
  'normalizeDeviceRegistrySnapshot',
  'normalizeRequestRoutingTarget',
  'normalizeVeskUseActionBatch',
  'normalizeVeskUseExecutionSurface',
] as const;
export type CoreContracts = Pick<Contracts, (typeof NAMES)[number]>;

const CONTRACT_FILE = join('contracts', 'contracts.cjs');

/** Beside the main code first, or where the source lies; then among the application's resources. */
function places(): string[] {
  const here = import.meta.dirname;
  const ownCode = import.meta.filename.endsWith('.ts')
    ? join(here, '..', '..', '..', 'core-contracts', 'domains', 'contracts.ts')
    : join(here, '..', CONTRACT_FILE);
  const { resourcesPath } = process as { resourcesPath?: string };
  return [ownCode, ...(resourcesPath ? [join(resourcesPath, CONTRACT_FILE)] : [])];
}

export function loadCoreContracts(searched: readonly string[]): CoreContracts {
  const file = searched.find(existsSync);
  if (file === undefined)
    throw new Error(`The contract file of the application is missing from ${searched.join(', ')}.`);
  const loaded = createRequire(import.meta.url)(file) as Partial<Contracts>;
  const missing = NAMES.filter(name => typeof loaded[name] !== 'function');
  if (missing.length > 0) throw new Error(`The contract file ${file} lacks ${missing.join(', ')}.`);
  return loaded as CoreContracts;
}

let contracts: CoreContracts | undefined;
export const coreContracts = (): CoreContracts => (contracts ??= loadCoreContracts(places()));
