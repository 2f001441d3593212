import { useEffect, useState } from 'react';
import {
  readUiComponentExport,
  readUiComponentExportList,
  type UiComponentExport,
  uiComponentExportRequestBody,
} from '../../../core-adapter/ui-components/widgets/componentExports.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { any } from '../../../shared/reading/values.ts';
import { ResultCard } from '../../artifacts/ResultCard.tsx';
import { save } from '../../artifacts/saving.ts';
import { Button } from '../../design/Button.tsx';
import { ToolIcon } from '../../design/icons.tsx';
import { part, useAction } from '../../page/answers.ts';
import { api, ask, isRefusal, isUnclear } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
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
  const common = useWords(commonWords);
  const { runId, componentId } = useAbout();
  const [values] = useSetValue<unknown>('values', any, {});
  const [tools, setTools] = useState<readonly UiComponentExport[] | null>(null);
  const making = useAction(
    async (values: unknown) => {
      const status = await ask(api.localRunner.getStatus());
      const deviceNodeId = isRefusal(status) ? undefined : status.device?.nodeId;
      const body = uiComponentExportRequestBody({ values, deviceNodeId });
      const path = runRoutes.uiComponentExport.path({ runId, componentId });
      return part(api.core.localRunnerRelayRequest(path, { method: 'POST', body }), ({ payload }) =>
        readUiComponentExport(payload, { expected: { runId, componentId } }),
      );
    },
    async () => {
      const now = await exportsOf(runId, componentId);
      return now && (now.find(one => !tools?.some(({ exportId }) => exportId === one.exportId)) ?? false);
    },
  );
  useEffect(() => {
    let isHere = true;
    void exportsOf(runId, componentId).then(found => isHere && setTools(found));
    return () => {
      isHere = false;
    };
  }, [runId, componentId]);
  if (!tools) return null;

  const make = async () => {
    const made = await making.run(values);
    if (!made) return;
    setTools([made, ...tools.filter(({ exportId }) => exportId !== made.exportId)]);
    // Core has said where it is to land: the same way as everything else that is saved.
    if (made.instruction) void save(made);
  };
  return (
    <div className="Component-tools">
      <Button size="small" kind="quiet" icon={ToolIcon} busy={making.isBusy} onClick={() => void make()}>
        {t.saveTool}
      </Button>
      {making.refusal && (
        <span className="Component-note" role="status">
          {isUnclear(making.refusal) ? common.unclear : t.toolNotSaved}
        </span>
      )}
      {tools.map(tool => (
        <ResultCard key={tool.exportId} artifact={shownTool(tool)} icon={ToolIcon} kind={tool.fileName} />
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
