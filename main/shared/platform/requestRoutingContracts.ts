import { type CoreContracts, coreContracts } from './coreAdapterContractsRuntime.ts';

export const normalizeRequestRoutingTarget = (
  value: unknown,
): ReturnType<CoreContracts['normalizeRequestRoutingTarget']> => coreContracts().normalizeRequestRoutingTarget(value);
