export * from '../core-contracts/domains/contracts.ts';
export * from './device-node/deviceNodeClient.ts';
