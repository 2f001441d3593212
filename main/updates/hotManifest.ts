/** The signed description of an update of the pages. Every refusal is an error whose message is its code. */
import { createPublicKey, verify } from 'node:crypto';
import { type CoreVersions, compareVersion, contractAccepted, isAtLeast, versionParts } from './versions.ts';

export const MAX_HOT_BYTES = 64 * 1024 * 1024;
export const MAX_MANIFEST_BYTES = 8192;
export const SIGNATURE_BYTES = 64;

export interface HotManifest {
  schema: 1;
  /** Of the archive. */
  sha256: string;
  bundle_id: string;
  /** Of the files in it. */
  treeDigest: string;
  /** The revision of the sources. */
  commit: string;
  /** Counts up with each update. */
  version: number;
  size: number;
  createdAt: string;
  minShell: string;
  maxShell: string;
  /** Older shells read `max` as a bound; a newer Core is never refused for it. */
  contract: { min: string; max: string };
  minCore: string;
}

const SHA256 = /^[0-9a-f]{64}$/;
const COMMIT = /^[0-9a-f]{40}$/;
export const isBundleId = (value: unknown): value is string => typeof value === 'string' && SHA256.test(value);
const isCount = (value: unknown, max = Number.MAX_SAFE_INTEGER) =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= max;

function isSigned(bytes: Uint8Array, signature: Uint8Array, publicKey: string): boolean {
  const key = createPublicKey(publicKey);
  return key.asymmetricKeyType === 'ed25519' && verify(null, bytes, key, signature);
}

/** Believes nothing of the manifest before its signature holds. */
export function verifiedHotManifest(bytes: Uint8Array, signature: Uint8Array, publicKey: string): HotManifest {
  if (bytes.length > MAX_MANIFEST_BYTES || signature.length !== SIGNATURE_BYTES) throw new Error('invalid_manifest');
  if (!isSigned(bytes, signature, publicKey)) throw new Error('invalid_signature');
  const manifest = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) as HotManifest;
  const { contract } = manifest;
  for (const version of [manifest.minShell, manifest.maxShell, contract.min, contract.max, manifest.minCore])
    versionParts(version);
  const isFit =
    manifest.schema === 1 &&
    isBundleId(manifest.sha256) &&
    manifest.bundle_id === manifest.sha256 &&
    isBundleId(manifest.treeDigest) &&
    typeof manifest.commit === 'string' &&
    COMMIT.test(manifest.commit) &&
    isCount(manifest.version) &&
    isCount(manifest.size, MAX_HOT_BYTES) &&
    typeof manifest.createdAt === 'string' &&
    !Number.isNaN(Date.parse(manifest.createdAt)) &&
    compareVersion(manifest.minShell, manifest.maxShell) <= 0 &&
    compareVersion(contract.min, contract.max) <= 0 &&
    versionParts(contract.min)[0] === versionParts(contract.max)[0];
  if (!isFit) throw new Error('invalid_manifest');
  return manifest;
}

/** Whether the pages fit this application and the Core that it reaches. */
export function assertHotCompatibility(manifest: HotManifest, shellVersion: string, core: CoreVersions): void {
  const fits =
    isAtLeast(shellVersion, manifest.minShell) &&
    isAtLeast(manifest.maxShell, shellVersion) &&
    isAtLeast(core.version, manifest.minCore) &&
    contractAccepted(core.contractVersion, manifest.contract.min);
  if (!fits) throw new Error('hot_update_incompatible');
}
