/**
 * The system's keychain, an item for each credential of each account: two people may use this computer, and connectors of
 * both may name the same credential. A value is handed to the tool on its input, never as an argument, and
 * no failure passes on what the tool said.
 */
import { keychainCredentialRef } from '../../../core-contracts/mcp/forms.ts';
import { runTool } from '../../shared/platform/toolRunner.ts';
import { NOBODY } from './accountsFile.ts';

export const DEVICE_MCP_KEYCHAIN_ACCOUNT = 'veskbrell';
/** The tool reads no more than 4,095 bytes of a line, and would take the rest of a longer one for its next command. */
export const KEYCHAIN_VALUE_MAX = 3_800;

const TOOL = '/usr/bin/security';
const ITEM_MISSING = 44;
const MAX_OUTPUT = 64 * 1024;
/** Enough of an account's digest to tell all people apart. With all of it a line would be too long for the tool. */
const ACCOUNT_DIGITS = 24;
/** It goes between quotes, where these two mean something else. */
const WRITABLE = /^[ !#-[\]-~]+$/;

export type DeviceKeychainErrorCode =
  | 'keychain_unavailable'
  | 'keychain_reference_invalid'
  | 'keychain_read_failed'
  | 'keychain_delete_failed'
  | 'keychain_value_unsupported'
  | 'keychain_value_too_large'
  | 'keychain_write_failed';

export class DeviceKeychainError extends Error {
  override readonly name = 'DeviceKeychainError';
  readonly code: DeviceKeychainErrorCode;

  constructor(code: DeviceKeychainErrorCode) {
    super(code);
    this.code = code;
  }
}

export interface DeviceKeychain {
  available(): boolean;
  /** Null when there is no such item. */
  read(reference: string): Promise<string | null>;
  /** Fine when there is none. */
  remove(reference: string): Promise<void>;
  write(reference: string, value: string): Promise<void>;
}

export interface SecurityCliKeychainOptions {
  /** Whose items these are, as a digest. */
  account?: string;
  platform?: NodeJS.Platform;
  /** Where no credential may be kept. */
  isOff?: boolean;
  /** Another program that takes the same commands. */
  tool?: string;
  /** A person may be asked to unlock it. */
  timeoutMs?: number;
  run?: typeof runTool;
}

export function createSecurityCliKeychain({
  account = NOBODY,
  platform = process.platform,
  isOff = false,
  tool = TOOL,
  timeoutMs = 30_000,
  run = runTool,
}: SecurityCliKeychainOptions = {}): DeviceKeychain {
  const whose = [DEVICE_MCP_KEYCHAIN_ACCOUNT, account.slice(0, ACCOUNT_DIGITS)].filter(Boolean).join('.');
  const available = () => !isOff && platform === 'darwin';
  const call = (args: readonly string[], input = '') =>
    run(tool, args, { timeoutMs, maxOutputBytes: MAX_OUTPUT, input });

  function check(reference: string) {
    if (!available()) throw new DeviceKeychainError('keychain_unavailable');
    if (keychainCredentialRef(reference) === undefined) throw new DeviceKeychainError('keychain_reference_invalid');
  }

  async function read(reference: string): Promise<string | null> {
    check(reference);
    const { code, stdout } = await call(['find-generic-password', '-a', whose, '-s', reference, '-w']);
    if (code === ITEM_MISSING) return null;
    if (code !== 0) throw new DeviceKeychainError('keychain_read_failed');
    return stdout.replace(/\n$/, '');
  }

  return {
    available,
    read,
    async remove(reference) {
      check(reference);
      const { code } = await call(['delete-generic-password', '-a', whose, '-s', reference]);
      if (code !== 0 && code !== ITEM_MISSING) throw new DeviceKeychainError('keychain_delete_failed');
    },
    async write(reference, value) {
      check(reference);
      if (!WRITABLE.test(value) || value.length > KEYCHAIN_VALUE_MAX) {
        throw new DeviceKeychainError('keychain_value_unsupported');
      }
      const item = `-a ${whose} -s ${reference}`;
      const { code } = await call(['-i'], `add-generic-password -U ${item} -w "${value}"\n`);
      // It may have refused the command and still end well.
      const isStored = code === 0 && (await read(reference).catch(() => null)) === value;
      if (!isStored) throw new DeviceKeychainError('keychain_write_failed');
    },
  };
}
