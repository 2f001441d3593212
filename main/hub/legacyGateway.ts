/** Deletes what an earlier build's gateway connection left on this computer, without reading any of it. */
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, own } from '../../shared/reading/read.ts';

export const LEGACY_PAIRING_FILE_LABEL = 'pairing-state.json';
export const LEGACY_GATEWAY_STORE_KEYS = ['gatewayUrl', 'gatewayToken', 'autoConnect'] as const;

export interface LegacyGatewayOptions {
  pairingFile: string;
  fs: { existsSync(path: string): boolean; unlinkSync(path: string): void };
  store: { has(key: string): boolean; delete(key: string): void; unsaved(): string[] };
}

const codeOf = (error: unknown): string => {
  const code = isRecord(error) ? own(error, 'code') : null;
  return typeof code === 'string' && /^[A-Z0-9_]{1,32}$/.test(code) ? code : 'error';
};

/** Names what was removed, and what could not be, with the error's code. */
export function retireLegacyGatewayData({ pairingFile, fs, store }: LegacyGatewayOptions) {
  const removed: string[] = [];
  const failed: string[] = [];
  function retire(name: string, remove: () => boolean) {
    try {
      if (remove()) removed.push(name);
    } catch (error) {
      failed.push(`${name} (${codeOf(error)})`);
    }
  }
  retire(LEGACY_PAIRING_FILE_LABEL, () => {
    if (!fs.existsSync(pairingFile)) return false;
    fs.unlinkSync(pairingFile);
    return true;
  });
  for (const key of LEGACY_GATEWAY_STORE_KEYS) {
    retire(key, () => {
      if (!store.has(key)) return false;
      store.delete(key);
      if (store.unsaved().includes(key)) throw new Error('The settings file still has it.');
      return true;
    });
  }
  return { removed, failed };
}

/** For each start. Nothing in it keeps the application from starting. */
export function retireLegacyGateway(options: LegacyGatewayOptions, log: Pick<Log, 'info' | 'warn'>): string[] {
  try {
    const { removed, failed } = retireLegacyGatewayData(options);
    if (removed.length > 0) log.info(`Removed legacy gateway data: ${removed.join(', ')}`);
    for (const failure of failed) log.warn(`Legacy gateway data could not be removed: ${failure}`);
    return removed;
  } catch (error) {
    log.warn(`Legacy gateway data check failed: ${messageOf(error)}`);
    return [];
  }
}
