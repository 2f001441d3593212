export * from '../core-contracts/domains/contracts.ts';
