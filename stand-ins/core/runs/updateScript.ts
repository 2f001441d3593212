/** An answer whose file did not get into the folder of its project. */
import { opening, reply, type Script, step } from './script.ts';

export const updateScript: Script = function* (turn) {
  yield* opening(turn);
  yield step('project.update.failed', 'project_update', 'failed', {
    order: 0,
    eventSeq: 0,
    projectId: turn.id('workspace_project'),
    sourceRef: { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version'), versionNumber: 1 },
    bindingId: turn.id('binding'),
    localizedDetail: { en: 'The computer with the folder is offline.', zh: '有这个文件夹的电脑不在线。' },
    files: [
      {
        path: 'menu.html',
        op: 'write',
        outcome: 'failed',
        byteLength: 2_048,
        previousRevision: null,
        revision: null,
        currentRevision: null,
      },
    ],
    nextActions: ['retry_apply'],
  });
  yield* reply(
    turn.chinese ? '菜单写好了，但没能放进项目文件夹。' : 'The menu is done, but it did not get into the project.',
  );
};
