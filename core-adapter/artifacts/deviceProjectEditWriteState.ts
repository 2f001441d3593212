/** What a project edit had written on a device when it stopped, and the answer to reverting it. */

import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  DEVICE_PROJECT_EDIT_WRITE_FILE_ACTIONS,
  DEVICE_PROJECT_EDIT_WRITE_ROLLBACK_KIND,
  DEVICE_PROJECT_EDIT_WRITE_STATE_LIMITS,
  DEVICE_PROJECT_EDIT_WRITE_STATES,
  DEVICE_RUN_REVERT_LIMITS,
  DEVICE_RUN_REVERT_TYPE,
} from '../../core-contracts/projects/deviceProjectEdit.ts';
import { exact, list, nullable, optional, orNull, type Read, to, where } from '../../shared/reading/read.ts';
import { bool, code, count, int, is, like, oneOf, relativePath, text } from '../../shared/reading/values.ts';

const id = like(ID_FORMS.runId);
const limits = DEVICE_PROJECT_EDIT_WRITE_STATE_LIMITS;

const writeState = where(
  exact({
    state: oneOf(DEVICE_PROJECT_EDIT_WRITE_STATES),
    knownFileCount: int(0, limits.count),
    files: list(
      exact({
        path: nullable(relativePath(limits.pathChars)),
        action: oneOf(DEVICE_PROJECT_EDIT_WRITE_FILE_ACTIONS),
        changeId: nullable(id),
      }),
      limits.files,
    ),
    complete: bool,
    unknownReasons: list(code(160), limits.unknownReasons),
    rollback: nullable(exact({ kind: is(DEVICE_PROJECT_EDIT_WRITE_ROLLBACK_KIND), runId: id })),
  }),
  ({ state, knownFileCount, files, complete, unknownReasons, rollback }) => {
    const partial = state === 'partially_written';
    return (
      partial === knownFileCount > 0 &&
      files.length <= knownFileCount &&
      partial === (rollback !== null) &&
      complete === (unknownReasons.length === 0) &&
      (partial || complete === (state === 'not_written'))
    );
  },
);
export type DeviceProjectEditWriteStateV1 = Read<typeof writeState>;

/** Any fault drops the whole: half an account of what was written would mislead. */
export const readDeviceProjectEditWriteState = orNull(writeState);

function unknownReason(reasons: readonly string[]) {
  if (reasons.includes('device_terminal_facts_missing')) {
    return { zh: '设备没有送回结束回执', en: 'the device sent no final receipt' };
  }
  if (reasons.includes('write_in_flight')) {
    return { zh: '有一次写入在结束时仍未完成', en: 'a write was still in progress when it ended' };
  }
  return { zh: '运行过可能改动文件的命令', en: 'it ran commands that may have changed files' };
}

/** What the user should know before trying again. */
export function deviceProjectEditWriteStateText(value: unknown): { zh: string; en: string } | null {
  const read = readDeviceProjectEditWriteState(value);
  if (!read) return null;
  const { state, knownFileCount: n, complete, unknownReasons } = read;
  if (state === 'not_written') {
    return { zh: '项目文件没有被修改，可以重试。', en: 'No project file was changed; it is safe to retry.' };
  }
  if (state === 'partially_written') {
    return {
      zh: `已经写入了${complete ? '' : '至少'} ${n} 个文件，这台电脑保留了改动前的内容，可以撤销本次运行的改动；请先检查或撤销这些改动，再决定是否重试，避免重复写入。`,
      en: `${complete ? '' : 'At least '}${n} file${n === 1 ? ' was' : 's were'} already written; your computer kept the previous content, so this run's changes can be reverted. Check or revert them before retrying, so nothing is written twice.`,
    };
  }
  const { zh, en } = unknownReason(unknownReasons);
  return {
    zh: `无法确认项目文件是否被修改（${zh}）；请先查看项目文件夹，必要时撤销本次运行的改动，再决定是否重试。`,
    en: `Vesk cannot confirm whether project files were changed (${en}); check the project folder and revert this run's changes if needed before retrying.`,
  };
}

const paths = list(text(DEVICE_RUN_REVERT_LIMITS.pathChars), DEVICE_RUN_REVERT_LIMITS.paths);
const revertAnswer = to(
  exact({
    ok: is(true),
    type: is(DEVICE_RUN_REVERT_TYPE),
    state: oneOf(['done', 'pending']),
    deviceRunId: id,
    assistantRunId: text(512),
    revertCommandId: id,
    revertedCount: count,
    conflictCount: count,
    reverted: optional(paths),
    conflicts: optional(paths),
  }),
  ({ ok: _, type: __, reverted = null, conflicts = null, ...answer }) => ({ ...answer, reverted, conflicts }),
);
export type DeviceRunRevertResponse = Read<typeof revertAnswer>;

export function readDeviceRunRevertResponse(
  value: unknown,
  expectedDeviceRunId?: string | null,
): DeviceRunRevertResponse | null {
  const answer = revertAnswer(value);
  return answer && (expectedDeviceRunId ?? answer.deviceRunId) === answer.deviceRunId ? answer : null;
}
