/** Gives an interactive part of an answer an address in this window, from bytes that are known to be Core's. */
import type { Log } from '../../../shared/log.ts';
import type { SandboxMountAnswer, SandboxMountRequest } from '../../../window-contract/requests/views/previews.ts';
import {
  LOCAL_ARTIFACT_MAX_BYTES,
  LocalArtifactError,
  type LocalArtifactMounts,
  localArtifactAddress,
} from './localArtifactMounts.ts';

export const LOCAL_SANDBOX_BYTES_CACHE = 8;
export const LOCAL_SANDBOX_MAX_BYTES = LOCAL_ARTIFACT_MAX_BYTES;

type Bytes = Uint8Array | null;
type Source = 'landed' | 'core_deliverable';

export interface LocalSandboxBridgeOptions {
  signedIn(): boolean;
  /** What lies on this computer, if it is still what Core delivered. */
  landed(artifactVersionId: string): Promise<Bytes>;
  delivered(artifactId: string, artifactVersionId: string): Promise<Bytes>;
  mounts: LocalArtifactMounts;
  log: Pick<Log, 'info' | 'warn'>;
}

export type LocalSandboxBridge = ReturnType<typeof createLocalSandboxBridge>;

export function createLocalSandboxBridge({ signedIn, landed, delivered, mounts, log }: LocalSandboxBridgeOptions) {
  const cache = new Map<string, { bytes: Uint8Array; source: Source }>();
  /** Changes with the person: what was read for the one before is nobody's. */
  let turn = 0;

  async function read(artifactId: string, versionId: string) {
    const known = cache.get(versionId);
    if (known) return known;
    const began = turn;
    const here = await landed(versionId).catch(() => null);
    const bytes = here ?? (await delivered(artifactId, versionId).catch(() => null));
    if (!bytes || began !== turn) return null;
    const entry = { bytes, source: here ? 'landed' : 'core_deliverable' } as const;
    cache.delete(versionId);
    cache.set(versionId, entry);
    if (cache.size > LOCAL_SANDBOX_BYTES_CACHE) cache.delete(cache.keys().next().value!);
    return entry;
  }

  return {
    async mount({
      artifactId,
      artifactVersionId: versionId,
      componentId,
    }: SandboxMountRequest): Promise<SandboxMountAnswer> {
      if (!signedIn()) return { ok: false, code: 'not_signed_in' };
      const began = turn;
      const found = await read(artifactId, versionId);
      if (began !== turn || !signedIn()) return { ok: false, code: 'not_signed_in' };
      if (!found) return { ok: false, code: 'local_sandbox_unavailable' };
      const owner = `sandbox:${componentId}`;
      mounts.unmountOwner(owner);
      try {
        const { url } = mounts.mountDocument('sandbox', found.bytes, owner);
        log.info(`Local sandbox component mounted (${found.source}, ${found.bytes.byteLength} bytes).`);
        return { ok: true, url, source: found.source };
      } catch (error) {
        const reason = error instanceof LocalArtifactError ? error.code : 'local_artifact_mount_failed';
        log.warn(`Local sandbox component refused (${reason}).`);
        return { ok: false, code: 'local_sandbox_refused' };
      }
    },

    unmount(url: unknown): boolean {
      const host = typeof url === 'string' ? localArtifactAddress(url)?.host : undefined;
      if (!host || !mounts.has(host)) return false;
      mounts.unmount(host);
      return true;
    },

    /** Nothing of one person is shown to the next. */
    clear(): void {
      turn++;
      mounts.clear();
      cache.clear();
    },
  };
}
