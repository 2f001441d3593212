import { type CoreContracts, coreContracts } from './coreAdapterContractsRuntime.ts';

export const normalizeBrowserDispatchMode: CoreContracts['normalizeBrowserDispatchMode'] = value =>
  coreContracts().normalizeBrowserDispatchMode(value);
