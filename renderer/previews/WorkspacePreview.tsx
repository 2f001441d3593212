import { api } from '../state/bridge.ts';
import { SecurePreview } from './SecurePreview.tsx';

export interface WorkspacePreviewProps {
  projectId: string;
  runtimeBindingId: string;
  /** Of what is served. */
  revision: number;
  /** Lets this computer see the page, for a while. */
  grant(): Promise<{ embedUrl: string; rendererOrigin: string }>;
}

/** What the page was opened for last: a new revision begins it anew. */
let launched = '';

/** What a project in the cloud serves. Out of sight it stays as it was left. */
export function WorkspacePreview({ projectId, runtimeBindingId, revision, grant }: WorkspacePreviewProps) {
  const about = `${runtimeBindingId} ${revision}`;
  return (
    <SecurePreview
      about={about}
      isIts={state => state.projectId === projectId && launched === about}
      launch={async () => {
        const { embedUrl, rendererOrigin } = await grant();
        launched = about;
        return api.preview.desktopWorkspaceLaunch({
          projectId,
          runtimeBindingId,
          embedUrl,
          rendererOrigin,
          seamless: true,
        });
      }}
    />
  );
}
