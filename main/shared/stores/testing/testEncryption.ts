/** A secure storage that a test can lock: by taking the encryption away, or as a person who refuses the keychain. */
export function createTestEncryption() {
  const storage = { available: true, refuses: false };
  const turned = (bytes: Uint8Array) => bytes.map(byte => byte ^ 0x5a);
  const encryption = {
    available: () => storage.available,
    encrypt(text: string) {
      if (storage.refuses) throw new Error('refused');
      return turned(Buffer.from(`ok:${text}`));
    },
    decrypt(bytes: Uint8Array) {
      const text = Buffer.from(turned(bytes)).toString();
      if (storage.refuses || !text.startsWith('ok:')) throw new Error('refused');
      return text.slice(3);
    },
  };
  return { storage, encryption };
}
