import { type CoreContracts, coreContracts } from './coreAdapterContractsRuntime.ts';

export const getVeskUseGuardDecision: CoreContracts['getVeskUseGuardDecision'] = question =>
  coreContracts().getVeskUseGuardDecision(question);
export const normalizeVeskUseActionBatch: CoreContracts['normalizeVeskUseActionBatch'] = (value, fallbackSurface) =>
  coreContracts().normalizeVeskUseActionBatch(value, fallbackSurface);
export const normalizeVeskUseExecutionSurface: CoreContracts['normalizeVeskUseExecutionSurface'] = value =>
  coreContracts().normalizeVeskUseExecutionSurface(value);
