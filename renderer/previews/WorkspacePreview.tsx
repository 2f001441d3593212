import { useEffect } from 'react';
import { api } from '../state/bridge.ts';
import { SecurePreview } from './SecurePreview.tsx';
import { closePreview } from './shownPreview.ts';

export interface WorkspacePreviewProps {
  projectId: string;
  runtimeBindingId: string;
  /** Lets this computer see the page, for a while. */
  grant(): Promise<{ embedUrl: string; rendererOrigin: string }>;
}

/** What a project in the cloud serves. */
export function WorkspacePreview({ projectId, runtimeBindingId, grant }: WorkspacePreviewProps) {
  useEffect(() => () => closePreview({ mode: 'workspace', projectId }), [projectId]);
  return (
    <SecurePreview
      about={runtimeBindingId}
      isIts={state => state.projectId === projectId && state.runtimeBindingId === runtimeBindingId}
      launch={async () => {
        const { embedUrl, rendererOrigin } = await grant();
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
