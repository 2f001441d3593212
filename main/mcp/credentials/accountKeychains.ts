/**
 * What each account has in the keychain of this computer. Work that began for one person keeps to what is theirs, also when
 * somebody else signs in meanwhile. Who clears this computer finds everybody's.
 */
import { keychainCredentialRef } from '../../../core-contracts/mcp/forms.ts';
import { isMcpOAuthKeychainItem } from '../../../core-contracts/mcp/oauthRefs.ts';
import { hostError } from '../../runner/connection/hostError.ts';
import type { McpOAuthKeychain } from '../oauth/deviceClient.ts';
import { type AccountsFile, NOBODY, ofEachAccount } from './accountsFile.ts';
import type { DeviceKeychain } from './keychain.ts';
import { createJsonFileMcpOAuthNameIndex, createMcpOAuthKeychain } from './oauthKeychain.ts';

export interface AccountKeychain extends DeviceKeychain {
  /** Of what people and imports have stored. */
  names(): string[];
  /** What sign-ins to connectors left. */
  signIns: McpOAuthKeychain;
}

export interface AccountKeychainsOptions {
  /** Names whoever is signed in; null while nobody is. */
  account(): string | null;
  keychainOf(account: string): DeviceKeychain;
  /** The keychain can't be listed. */
  keys: AccountsFile;
  signIns: AccountsFile;
  maxSignInLength?: number;
}

export type AccountKeychains = ReturnType<typeof createAccountKeychains>;

const isKey = (name: unknown): name is string => {
  const ref = keychainCredentialRef(name);
  return ref !== undefined && !isMcpOAuthKeychainItem(ref);
};

export function createAccountKeychains(options: AccountKeychainsOptions) {
  const { account, keychainOf, keys, signIns, maxSignInLength } = options;

  function open(whose: string): AccountKeychain {
    const keychain = keychainOf(whose);
    const list = createJsonFileMcpOAuthNameIndex(keys, whose, isKey);
    /** By hand and by import go only credentials that a person has: what a sign-in left belongs to the sign-in alone. */
    const check = (reference: string) => {
      if (isMcpOAuthKeychainItem(reference)) throw hostError('keychain_reference_invalid');
    };
    return {
      available: keychain.available,
      read: keychain.read,
      async write(reference, value) {
        check(reference);
        // Before it is there: what nobody knows of is never cleared away.
        const known = list.load();
        if (!known.includes(reference)) list.save([...known, reference]);
        await keychain.write(reference, value);
      },
      async remove(reference) {
        check(reference);
        await keychain.remove(reference);
        try {
          list.save(list.load().filter(name => name !== reference));
        } catch {
          // It is gone, and may be removed once more.
        }
      },
      names: list.load,
      signIns: createMcpOAuthKeychain({
        keychain,
        index: createJsonFileMcpOAuthNameIndex(signIns, whose),
        ...(maxSignInLength && { maxValueLength: maxSignInLength }),
      }),
    };
  }

  return {
    available: keychainOf(NOBODY).available,
    account,
    /** All who have something there, and whoever is signed in. */
    accounts: () => [...new Set([...keys.accounts(), ...signIns.accounts(), account() ?? NOBODY])],
    of: ofEachAccount(open),
  };
}
