/** Which versions of Core and of this application fit together. */
import type { SHELL_COMPATIBILITY } from './updateTrust.ts';

/** What Core says of itself. */
export interface CoreVersions {
  version: string;
  contractVersion: string;
}

const VERSION = /^c?(\d{1,9})\.(\d{1,9})\.(\d{1,9})$/;

export function versionParts(version: unknown): [major: number, minor: number, patch: number] {
  const found = typeof version === 'string' ? VERSION.exec(version) : null;
  if (!found) throw new Error('invalid_version');
  return [Number(found[1]), Number(found[2]), Number(found[3])];
}

export function compareVersion(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [versionParts(a), versionParts(b)];
  const at = left.findIndex((part, at) => part !== right[at]);
  if (at < 0) return 0;
  return left[at]! < right[at]! ? -1 : 1;
}

/** A newer minor never needs a newer shell; a breaking change raises the major. */
export function contractAccepted(contractVersion: string, floor: string): boolean {
  if (!contractVersion.startsWith('c') || !floor.startsWith('c')) throw new Error('invalid_version');
  const [major, minor] = versionParts(contractVersion);
  const [floorMajor, floorMinor] = versionParts(floor);
  return major === floorMajor && minor >= floorMinor;
}

export function assertShellCompatibility(core: CoreVersions, shell: typeof SHELL_COMPATIBILITY): void {
  const fits = contractAccepted(core.contractVersion, shell.contract.min) && isAtLeast(core.version, shell.minCore);
  if (!fits) throw new Error('shell_contract_incompatible');
}

export const isAtLeast = (version: string, least: string): boolean => compareVersion(version, least) >= 0;
