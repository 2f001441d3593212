import { existsSync } from 'node:fs';
import { join } from 'node:path';

const RETIRED_KEYS = [
  'cloudUserToken',
  'cloudDesktopDeviceToken',
  'cloudDeviceLinkAccount',
  'cloudLinkRemoteControl',
  'cloudDeviceLinkEnabled',
];

/** Deletes what earlier versions kept about their cloud link, without reading it. Answers how many keys there were. */
export function deleteRetiredStoreKeys(store: { has(key: string): boolean; delete(key: string): void }): number {
  const present = RETIRED_KEYS.filter(key => store.has(key));
  for (const key of present) store.delete(key);
  return present.length;
}

/** Lies in the root of the package that is built to test the interface without a keychain, and in no other. */
export const LOCAL_UI_TEST_MARKER = 'local-ui-test-package';

/** True only in that package and with its switch set. No credential is then read from the disk or written to it. */
export function localUiTestNoKeychain(packageRoot: string, env: NodeJS.ProcessEnv): boolean {
  return env['VESKBRELL_LOCAL_UI_TEST_NO_KEYCHAIN'] === '1' && existsSync(join(packageRoot, LOCAL_UI_TEST_MARKER));
}
