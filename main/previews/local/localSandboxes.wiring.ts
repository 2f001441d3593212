import { logger } from '../../shared/platform/logger.ts';
import type { RequestHandlers } from '../../shared/window/requestRegistrar.ts';
import type { LocalArtifactMounts } from './localArtifactMounts.ts';
import {
  createLocalSandboxBridge,
  LOCAL_SANDBOX_MAX_BYTES,
  type LocalSandboxBridge,
  type LocalSandboxBridgeOptions,
} from './localSandboxBridge.ts';

export interface LocalSandboxesHub extends Pick<LocalSandboxBridgeOptions, 'signedIn'> {
  landed(artifactVersionId: string, max: number): Promise<Uint8Array | null>;
  delivered(artifactId: string, artifactVersionId: string, max: number): Promise<Uint8Array | null>;
}

export function openLocalSandboxes({ signedIn, landed, delivered }: LocalSandboxesHub) {
  let bridge: LocalSandboxBridge | null = null;
  return {
    /** The window's own partition serves these mounts. */
    serveFrom(mounts: LocalArtifactMounts): void {
      bridge = createLocalSandboxBridge({
        signedIn,
        mounts,
        log: logger.of('previews'),
        landed: version => landed(version, LOCAL_SANDBOX_MAX_BYTES),
        delivered: (artifact, version) => delivered(artifact, version, LOCAL_SANDBOX_MAX_BYTES),
      });
    },
    identityChanged: () => bridge?.clear(),
    handlers: {
      'localArtifact:mountSandbox': async (_event, component) =>
        (await bridge?.mount(component)) ?? { ok: false, code: 'local_sandbox_unavailable' },
      'localArtifact:unmountSandbox': (_event, url) => ({ success: bridge?.unmount(url) ?? false }),
    } satisfies RequestHandlers<unknown>,
  };
}
