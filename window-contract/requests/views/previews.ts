/** Interactive parts of answers that this computer serves to the window. */
import { orNull } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { recordOrNull } from '../arguments.ts';
import { request } from '../request.ts';

export type SandboxMountAnswer =
  | { ok: true; url: string; source: 'landed' | 'core_deliverable' }
  | {
      ok: false;
      code: 'local_sandbox_request_invalid' | 'not_signed_in' | 'local_sandbox_unavailable' | 'local_sandbox_refused';
    };

export interface SandboxMountRequest {
  artifactId: string;
  artifactVersionId: string;
  componentId: string;
}

export const previewRequests = {
  'localArtifact:mountSandbox': request<[component: SandboxMountRequest], SandboxMountAnswer>()(recordOrNull),
  'localArtifact:unmountSandbox': request<[url: string], { success: boolean }>()(orNull(text(512))),
};
