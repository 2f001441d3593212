/** Writes what the assistant made into the folder of its project, through the computer that has the folder. */
import { dirname } from 'node:path';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { AGENT_RUN_CAPABILITY } from '../runner/agentRuns.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { landingPlace, projectFolderOf } from './landingPlace.ts';

/** What is neither of the artifact's earlier versions nor this one, somebody else has written: it stays. */
const KEPT = 3;
const WRITE = `
[ ! -e "$2" ] || case "$4" in *"$({ sha256sum || shasum -a 256; } <"$2" 2>/dev/null | cut -c1-64)"*) ;; *) exit ${KEPT} ;; esac
mkdir -p "$1" && printf %s "$3" | base64 -d >"$2"`;
const STEPS: Readonly<Record<string, string>> = { 0: 'applied', [KEPT]: 'conflict' };

export function projectUpdateHandlers(core: Core) {
  const { accounts, artifacts, clock, deviceTasks } = core;
  /** By their commands. */
  const updates = new Map<string, { taskId: string; update: object; runId: string; deviceId: string }>();

  return serve(localRunnerRoutes, accounts.signedIn, {
    projectUpdate({ account: { userId }, values: { bindingId }, body }) {
      const version = artifacts.whole(String(body['artifactId']), String(body['artifactVersionId']), userId);
      const folder = version && projectFolderOf(core, version, userId);
      if (folder?.binding.bindingId !== bindingId) return notFound('binding');
      const { artifactId, artifactVersionId, conversationId, title } = version!.version;
      const { fileName } = landingPlace(version!);
      const known = artifacts.digestsOf(artifactId).join(' ');
      const files = version!.files.map(({ filePath, byteLength }) => {
        const path = version!.files.length === 1 ? fileName : `${fileName.replace(/\.[^.]*$/, '')}/${filePath}`;
        const content = artifacts.fileOf(version!, filePath)!.toString('base64');
        return { path, byteLength, argv: ['sh', '-c', WRITE, 'sh', dirname(path), path, content, known] };
      });
      const [argv, ...then] = files.map(file => file.argv);
      const runId = hex('run');
      const { taskId } = deviceTasks.handOut({
        deviceId: folder.deviceId,
        capability: AGENT_RUN_CAPABILITY,
        arguments: { runId, conversationId, workspaceBindingId: bindingId, goal: title, argv, then },
      });
      const commandId = hex('command');
      const update = {
        phase: 'project_update',
        projectId: folder.binding.projectId,
        bindingId,
        commandId,
        sourceRef: { artifactId, artifactVersionId },
        files: files.map(({ path, byteLength }) => ({ path, byteLength, op: 'write', outcome: 'written' })),
      };
      updates.set(commandId, { taskId, update, runId, deviceId: folder.deviceId });
      return ok({ state: 'pending', commandId });
    },
    /** The Runner undoes it, and tells the application on its computer. */
    projectUpdateUndo({ values: { bindingId, projectUpdateCommandId: commandId } }) {
      const found = updates.get(commandId);
      if (!found) return notFound('command');
      const undoCommandId = hex('command');
      deviceTasks.handOut({
        deviceId: found.deviceId,
        capability: AGENT_RUN_CAPABILITY,
        arguments: {
          runId: hex('run'),
          workspaceBindingId: bindingId,
          undo: { ofRun: found.runId, commandId, undoCommandId },
        },
      });
      return ok({ state: 'pending', commandId, undoCommandId, reverted: [], conflicts: [] });
    },
    async projectUpdatePoll({ values: { projectUpdateCommandId: commandId, waitMs } }) {
      const found = updates.get(commandId);
      if (!found) return notFound('command');
      const work = await Promise.race([deviceTasks.settled(found.taskId), pause(clock, Number(waitMs ?? 0))]);
      if (!work) return ok({ state: 'pending', commandId });
      const { evidence } = work;
      const step = STEPS[String(isRecord(evidence) && evidence['exitCode'])] ?? 'failed';
      return ok({ state: 'done', update: { ...found.update, stepId: `project.update.${step}` } });
    },
  });
}
