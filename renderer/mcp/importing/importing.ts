/** Takes over connectors that other programs of this computer use. Their values go past this page: it only names them. */
import {
  buildKernelMcpImportCommit,
  type ImportSelection,
  type KernelMcpCredentialTask,
  type KernelMcpImportCandidate,
  type KernelMcpImportCandidates,
  readKernelMcpImportCandidates,
  readKernelMcpImportCommitResult,
} from '../../../core-adapter/mcp/importCandidates.ts';
import { kernelMcpPaths } from '../../../core-adapter/mcp/paths.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { part } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { askKernel, lookAtConnectors, readKernel, thisComputer } from '../catalog/catalog.ts';
import { keyGiven } from '../catalog/turn.ts';

/** How many could be taken over, as far as that is known. */
export const offeredCount = createStore({ count: 0 });

export const isNew = ({ existing, proposedConfig }: KernelMcpImportCandidate): boolean =>
  proposedConfig !== null && existing?.state !== 'same';

/** Has the Runner look anew. Where it can't, what it told last still counts. */
export async function lookForImports(): Promise<KernelMcpImportCandidates | Refusal> {
  const scan = await ask(operationAnswer(api.localRunner.mcpImportScan()));
  // Those that were taken over from these files say so.
  if (!isRefusal(scan) && scan.sourceChanges > 0) void lookAtConnectors();
  const nodeId = (isRefusal(scan) ? null : scan.nodeId) ?? thisComputer();
  if (nodeId === null) return isRefusal(scan) ? scan : { success: false, code: 'device_not_registered' };
  const found = await readKernel(kernelMcpPaths.candidates(nodeId), readKernelMcpImportCandidates);
  if (!isRefusal(found)) offeredCount.set({ count: found.candidates.filter(isNew).length });
  return found;
}

/** A value that the person has to type, since this computer did not find it or could not keep it. */
export interface MissingKey {
  /** Of the connector: several may want a key of the same name. */
  name: string;
  endpointId: string;
  task: KernelMcpCredentialTask;
}
export interface Imported {
  count: number;
  refused: string[];
  missing: MissingKey[];
}

const TASKS_AT_ONCE = 64;

/** Which of the chosen ones are connectors by now. The keys that they want stand on their pages. */
async function takenOver(nodeId: string, selections: readonly ImportSelection[]) {
  const now = await readKernel(kernelMcpPaths.candidates(nodeId), readKernelMcpImportCandidates);
  if (isRefusal(now)) return null;
  const existing = (id: string) => now.candidates.find(({ draftId }) => draftId === id)?.existing ?? null;
  const imported = selections.flatMap(({ draftId }) => {
    const { state, endpointId = '' } = existing(draftId) ?? {};
    return state === 'same' ? [{ draftId, endpointId, credentialTasks: [] }] : [];
  });
  const refused = selections.filter(({ draftId }) => existing(draftId)?.state !== 'same');
  return imported.length > 0 && { imported, refused };
}

export async function takeOver(
  { nodeId, candidates }: KernelMcpImportCandidates,
  selections: readonly ImportSelection[],
): Promise<Imported | Refusal> {
  const body = buildKernelMcpImportCommit({ nodeId, selections });
  if (!body) return { success: false, code: 'request_invalid' };
  const commit = askKernel(kernelMcpPaths.importCommit(), 'POST', body);
  const result = await settled(
    part(commit, it => readKernelMcpImportCommitResult(it.payload)),
    () => takenOver(nodeId, selections),
  );
  if (isRefusal(result)) {
    void lookAtConnectors();
    return result;
  }
  const draftOf = (draftId: string) => candidates.find(one => one.draftId === draftId);
  const nameOf = (draftId: string) => onOneLine(draftOf(draftId)?.name ?? draftId);

  const keys = result.imported.flatMap(({ draftId, endpointId, credentialTasks }) => {
    const draft = draftOf(draftId);
    const origin = draft && {
      format: draft.source.format,
      label: draft.source.label,
      serverName: draft.name,
      claudeScope: draft.claudeScope,
      bindingId: draft.bindingId,
    };
    return credentialTasks.map(task => ({ name: nameOf(draftId), endpointId, task, origin }));
  });
  const missing: MissingKey[] = [];
  for (let at = 0; at < keys.length; at += TASKS_AT_ONCE) {
    const some = keys.slice(at, at + TASKS_AT_ONCE);
    const tasks = some.map(({ endpointId, task, origin }) => ({ ...task, endpointId, origin }));
    const kept = await ask(operationAnswer(api.localRunner.storeMcpImportCredentials(tasks)));
    for (const [place, one] of some.entries()) {
      if (isRefusal(kept) || kept.results[place]?.outcome !== 'stored') missing.push(one);
      else if (one.task.store === 'keychain') keyGiven(one.task.ref, undefined);
    }
  }
  // Only now: whoever sees them looks for their keys.
  await lookAtConnectors();
  void lookForImports();
  return {
    count: result.imported.length,
    refused: result.refused.map(({ draftId }) => nameOf(draftId)),
    missing,
  };
}
