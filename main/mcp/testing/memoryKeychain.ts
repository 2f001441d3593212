import type { McpOAuthKeychain } from '../oauth/deviceClient.ts';

/** Keeps entries as the keychain does, and can be locked. */
export function memoryKeychain() {
  const items = new Map<string, string>();
  const state = { isLocked: false };
  const open = () => {
    if (state.isLocked) throw Object.assign(new Error('keychain_read_failed'), { code: 'keychain_read_failed' });
  };
  const keychain: McpOAuthKeychain = {
    async get(name) {
      open();
      return items.get(name) ?? null;
    },
    async set(name, text) {
      open();
      items.set(name, text);
    },
    async delete(name) {
      open();
      items.delete(name);
    },
    list: () => [...items.keys()],
  };
  return { keychain, items, state };
}
