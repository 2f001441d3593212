/** Keeps what a sign-in left behind as text by its name. The keychain can't be listed, so a file knows the names. */
import { isMcpOAuthKeychainName } from '../../../core-contracts/mcp/oauthRefs.ts';
import type { McpOAuthKeychain } from '../oauth/deviceClient.ts';
import { type AccountsFile, createAccountsFile, NOBODY } from './accountsFile.ts';
import { type DeviceKeychain, DeviceKeychainError, KEYCHAIN_VALUE_MAX } from './keychain.ts';

export const MCP_OAUTH_KEYCHAIN_PREFIX = 'veskbrell-mcp-oauth.v1.';
const MAX_NAMES = 512;
/** In the place of a value that is too long for one item: where its parts lie. */
const IN_PARTS = /^veskbrell-mcp-oauth\.v1\.parts\.([ab])\.([1-9]\d?)$/;

export interface McpOAuthNameIndex {
  load(): string[];
  save(names: readonly string[]): void;
}

export const createNamesFile = (path: string): AccountsFile => createAccountsFile(path, 'names');

export const createJsonFileMcpOAuthNameIndex = (
  file: AccountsFile,
  account: string = NOBODY,
  isName: (name: unknown) => name is string = isMcpOAuthKeychainName,
): McpOAuthNameIndex => ({
  load() {
    let names: unknown;
    try {
      names = file.load(account);
    } catch {
      throw new DeviceKeychainError('keychain_read_failed');
    }
    return Array.isArray(names) ? names.filter(isName).slice(0, MAX_NAMES) : [];
  },
  save: names => file.save(account, names.length > 0 ? names : null),
});

export function createMcpOAuthKeychain({
  keychain,
  index,
  maxValueLength = 8_192,
}: {
  keychain: DeviceKeychain;
  index: McpOAuthNameIndex;
  maxValueLength?: number;
}): McpOAuthKeychain {
  let known: Set<string> | null = null;
  const names = () => (known ??= new Set(index.load()));

  function note(change: (all: Set<string>) => unknown) {
    const { size } = names();
    change(names());
    if (names().size === size) return;
    try {
      index.save([...names()]);
    } catch {
      // The keychain holds what counts.
    }
  }

  const partsOf = (name: string, held: string | null): string[] => {
    const [, set, count] = IN_PARTS.exec(held ?? '') ?? [];
    return Array.from({ length: Number(count ?? 0) }, (_, at) => `${name}:${set}.${at}`);
  };
  const removeAll = (items: readonly string[]) => Promise.all(items.map(item => keychain.remove(item)));

  function requireName(name: string) {
    if (!isMcpOAuthKeychainName(name)) throw new DeviceKeychainError('keychain_reference_invalid');
    if (!keychain.available()) throw new DeviceKeychainError('keychain_unavailable');
    // First: what stands there under a name that can't be noted is never found again.
    names();
  }

  return {
    /** Null for what is not there or was written by somebody else. A keychain that does not answer is a failure. */
    async get(name) {
      if (!isMcpOAuthKeychainName(name) || !keychain.available()) return null;
      let held = await keychain.read(name);
      const parts = partsOf(name, held);
      if (parts.length > 0) {
        const read: (string | null)[] = [];
        for (const part of parts) read.push(await keychain.read(part));
        held = read.includes(null) ? null : read.join('');
      }
      if (!held?.startsWith(MCP_OAUTH_KEYCHAIN_PREFIX)) return null;
      const encoded = held.slice(MCP_OAUTH_KEYCHAIN_PREFIX.length);
      return /^[A-Za-z0-9_-]+$/.test(encoded) ? Buffer.from(encoded, 'base64url').toString('utf8') : null;
    },

    /** One that breaks off leaves the old value whole. */
    async set(name, text) {
      requireName(name);
      const value = MCP_OAUTH_KEYCHAIN_PREFIX + Buffer.from(text).toString('base64url');
      if (value.length > maxValueLength) throw new DeviceKeychainError('keychain_value_too_large');
      const before = await keychain.read(name);
      const old = partsOf(name, before);
      if (value.length <= KEYCHAIN_VALUE_MAX) await keychain.write(name, value);
      else {
        const pieces = value.match(new RegExp(`.{1,${KEYCHAIN_VALUE_MAX}}`, 'g'))!;
        const head = `${MCP_OAUTH_KEYCHAIN_PREFIX}parts.${IN_PARTS.exec(before ?? '')?.[1] === 'a' ? 'b' : 'a'}.${pieces.length}`;
        const parts = partsOf(name, head);
        try {
          for (const [at, part] of parts.entries()) await keychain.write(part, pieces[at]!);
        } catch (error) {
          await removeAll(parts).catch(() => {});
          throw error;
        }
        // When this fails nobody knows which of the two is held, so both keep their parts.
        await keychain.write(name, head);
      }
      await removeAll(old).catch(() => {});
      note(all => all.add(name));
    },

    async delete(name) {
      requireName(name);
      // Before the item that names them: else nobody would find those that a keychain refuses to remove.
      await removeAll(partsOf(name, await keychain.read(name)));
      await keychain.remove(name);
      note(all => all.delete(name));
    },

    list: () => [...names()],
  };
}
