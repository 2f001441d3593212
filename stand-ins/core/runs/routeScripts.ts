/** The routes beside the plain answer, each with the steps that Core reports on it. */

import { DEVICE_PROJECT_EDIT_WRITE_ROLLBACK_KIND } from '../../../core-contracts/projects/deviceProjectEdit.ts';
import { ASSISTANT_DOCUMENT_SPEC_FILE_PATH } from '../../../core-contracts/run-step-facts/document.ts';
import type { AssistantRunProjectEditStepId } from '../../../core-contracts/run-step-facts/projectEdit.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { documentFiles, pagesDocument } from './documentFiles.ts';
import { DOCUMENT, opening, PROJECT_EDIT, reply, type Script, step, tool, WEB_SEARCH } from './script.ts';

export const search: Script = function* (turn) {
  const url = 'https://example.com/';
  yield* opening(turn, WEB_SEARCH);
  yield* tool(turn, 'tool.web.read_public', {
    title: turn.chinese ? '读取网页' : 'Read a page',
    started: { target: { kind: 'url', label: url } },
    result: { web: { url, httpStatus: 200, bytes: 1_256, title: 'Example Domain', totalMs: 320 } },
  });
  yield* reply(
    turn.chinese
      ? `这个域名[留给文档举例使用](${url})，不需要事先申请。`
      : `The domain is [kept for examples in documents](${url}); nobody has to ask before using it.`,
  );
};

export const document: Script = function* (turn) {
  const format = 'html';
  const version = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
  const { title, sectionCount, files: written } = documentFiles(turn.chinese);
  const files = /\bpages\b/.test(turn.text) ? [pagesDocument] : written;
  const { filePath: primaryFilePath, mimeType, content } = files[0]!;
  // "/document library" belongs to no folder of its project.
  const staysInLibrary = /\blibrary\b|成果库/.test(turn.text);
  const routeRule = { rule: 'single_file_mode', outcome: 'kept', reason: 'document_library' };
  yield* opening(turn, DOCUMENT, staysInLibrary ? { routeRule } : {});
  yield step('document.outline', 'document', 'completed', { format, sectionCount, clippedFieldCount: 0 });
  yield step('document.render', 'document', 'started', version);
  yield { pauseMs: 1_500 };
  const isBroken = /broken|坏/.test(turn.text);
  yield { commits: { ...version, title, artifactKind: 'document', files, isBroken } };
  yield step('document.render', 'document', 'completed', {
    ...version,
    summary: {
      format,
      artifactKind: 'document',
      renderStatus: 'rendered',
      mimeType,
      primaryFilePath,
      specFilePath: ASSISTANT_DOCUMENT_SPEC_FILE_PATH,
      pageCount: 1,
      sectionCount,
      byteLength: Buffer.byteLength(content),
    },
  });
  yield step('document.preview', 'document', 'completed', version);
  yield* reply(
    turn.chinese
      ? '清单写好了，分成**三部分**：穿戴、吃喝和安全。'
      : 'The list is ready, in **three** parts: what to wear, to eat, and to be safe.',
  );
};

export const project: Script = function* (turn) {
  const changes = [
    { path: 'src/greeting.ts', change: 'created', addedLines: 12, removedLines: 0, byteLength: 320 },
    { path: 'src/main.ts', change: 'updated', addedLines: 2, removedLines: 1, byteLength: 610 },
  ];
  const stage = (stepId: AssistantRunProjectEditStepId, facts: JsonRecord) =>
    step(stepId, 'project', 'completed', facts);
  yield* opening(turn, PROJECT_EDIT);
  yield stage('project.edit.plan', { changes });
  yield stage('project.edit.generate', { changes });
  yield stage('project.edit.stage', { changes, consistency: { passed: true, repair: 'none', issues: [] } });
  if (/\bhalf\b|一半/.test(turn.text)) {
    const runId = turn.id('run', 'device');
    const files = [{ path: changes[0]!.path, action: 'create', changeId: null }];
    const rollback = { kind: DEVICE_PROJECT_EDIT_WRITE_ROLLBACK_KIND, runId };
    yield step('project.edit.local_sync', 'project', 'failed', {
      changes,
      outcome: 'failed',
      reason: 'write_failed',
      writeState: {
        state: 'partially_written',
        knownFileCount: 1,
        files,
        complete: true,
        unknownReasons: [],
        rollback,
      },
    });
    return yield* reply(turn.chinese ? '写到一半就停下了。' : 'It stopped halfway.');
  }
  yield stage('project.edit.commit', { changes, checkpointId: turn.id('workspace_checkpoint'), commitOrdinal: 1 });
  yield stage('project.edit.verify', { command: { command: 'npm test', exitCode: 0, stdoutTail: '# pass 4' } });
  yield* reply(
    turn.chinese
      ? '新增 `greeting.ts`，并在 `main.ts` 里用上了它；测试通过。'
      : '`greeting.ts` is new, `main.ts` uses it, and the tests pass.',
  );
};

/** What it speaks of is planned beside the run, where the chat belongs to a project. */
export const plan: Script = function* (turn) {
  yield* opening(turn, PROJECT_EDIT);
  if ((yield { onDevice: true })?.with) {
    return yield* reply(turn.chinese ? '改动已经准备好，请确认。' : 'The changes are ready. They wait for your word.');
  }
  const nowhere = turn.chinese
    ? '这个对话不属于云端项目。请先在“项目”里将一个文件夹复制到云端，再到它的对话里试试。'
    : 'This chat belongs to no project in the cloud. Copy a folder to the cloud under Projects, and write this in a chat there.';
  yield* reply(nowhere);
};
