import { useEffect, useState } from 'react';
import {
  readUiComponentExport,
  readUiComponentExportList,
  type UiComponentExport,
  uiComponentExportRequestBody,
} from '../../../core-adapter/ui-components/widgets/componentExports.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { any } from '../../../shared/reading/values.ts';
import { ArtifactActions } from '../../artifacts/ArtifactActions.tsx';
import { save } from '../../artifacts/saving.ts';
import { Button } from '../../design/Button.tsx';
import { ToolIcon } from '../../design/icons.tsx';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { useAbout, useSetValue } from './parts/about.tsx';
import { componentWords } from './parts/componentWords.ts';

async function exportsOf(runId: string, componentId: string): Promise<UiComponentExport[] | null> {
  const path = runRoutes.uiComponentExports.pathOrNull({ runId, componentId });
  const answer = path ? await ask(api.core.localRunnerRelayRequest(path)) : null;
  return !answer || isRefusal(answer) ? null : readUiComponentExportList(answer.payload, { runId, componentId });
}

/** Makes a page of its own of a calculator or a widget. It isn't there where the service has switched that off. */
export function SaveTool() {
  const t = useWords(componentWords);
  const { runId, componentId } = useAbout();
  const [values] = useSetValue<unknown>('values', any, {});
  const [tools, setTools] = useState<readonly UiComponentExport[] | null>(null);
  const [state, setState] = useState<'idle' | 'saving' | 'failed'>('idle');
  useEffect(() => {
    let isHere = true;
    void exportsOf(runId, componentId).then(found => isHere && setTools(found));
    return () => {
      isHere = false;
    };
  }, [runId, componentId]);
  if (!tools) return null;

  const make = async () => {
    setState('saving');
    const asked = { runId, componentId };
    const status = await ask(api.localRunner.getStatus());
    const deviceNodeId = isRefusal(status) ? undefined : status.device?.nodeId;
    const body = uiComponentExportRequestBody({ values, deviceNodeId });
    const path = runRoutes.uiComponentExport.path(asked);
    const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body }));
    const made = isRefusal(answer) ? null : readUiComponentExport(answer.payload, { expected: asked });
    setState(made ? 'idle' : 'failed');
    if (!made) return;
    setTools([made, ...tools.filter(({ exportId }) => exportId !== made.exportId)]);
    // Core has said where it is to land: the same way as everything else that is saved.
    if (made.instruction) void save(made);
  };
  return (
    <div className="Component-tools">
      <Button size="small" kind="quiet" icon={ToolIcon} busy={state === 'saving'} onClick={() => void make()}>
        {t.saveTool}
      </Button>
      {state === 'failed' && (
        <span className="Component-note" role="status">
          {t.toolNotSaved}
        </span>
      )}
      {tools.map(tool => (
        <div key={tool.exportId} className="Component-tool">
          <span>{tool.fileName}</span>
          <ArtifactActions artifact={shownTool(tool)} />
        </div>
      ))}
    </div>
  );
}

const shownTool = ({ artifactId, artifactVersionId, title, fileName, byteLength }: UiComponentExport) => ({
  artifactId,
  artifactVersionId,
  title,
  files: [{ filePath: fileName, mimeType: 'text/html', byteLength }],
});
