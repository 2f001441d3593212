/** Interactive parts of answers that this computer serves to the window. */
import { previewIdentifier } from '../../../core-contracts/previews/previewIds.ts';
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { plainRequest, refusedWith, request } from '../request.ts';

export type SandboxMountAnswer =
  | { ok: true; url: string; source: 'landed' | 'core_deliverable' }
  | {
      ok: false;
      code: 'local_sandbox_request_invalid' | 'not_signed_in' | 'local_sandbox_unavailable' | 'local_sandbox_refused';
    };

const component = record({
  artifactId: previewIdentifier,
  artifactVersionId: previewIdentifier,
  componentId: previewIdentifier,
});
export type SandboxMountRequest = Read<typeof component>;

export const previewRequests = {
  'localArtifact:mountSandbox': refusedWith(
    { ok: false, code: 'local_sandbox_request_invalid' },
    plainRequest<SandboxMountAnswer>()(component),
  ),
  'localArtifact:unmountSandbox': request<[url: string], { success: boolean }>()(orNull(text(512))),
};
