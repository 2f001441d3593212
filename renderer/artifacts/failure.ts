import type { NativeArtifactCommand } from '../../window-contract/requests/artifactNative.ts';
import { WORDLESS } from '../page/saidByCore.ts';
import type { Refusal } from '../state/bridge.ts';
import type { Spoken } from '../words/useWords.ts';
import type { artifactWords } from './artifactWords.ts';
import type { OnItsWay } from './shelf.ts';

type Said = Spoken<typeof artifactWords>;
type PlainWords = { [K in keyof Said]: Said[K] extends string ? K : never }[keyof Said];

/** The person ended it: there is nothing to tell. */
const BY_PERSON = new Set([
  'native_artifact_cancelled_by_user',
  'native_artifact_save_cancelled',
  'native_artifact_session_ended',
  'native_dialog_cancelled',
]);
const WORDS: Readonly<Record<string, PlainWords>> = {
  core_unreachable: 'unreachable',
  core_request_aborted: 'unreachable',
  native_review_unavailable: 'unchecked',
  device_not_registered: 'notLinked',
  device_token_invalid: 'notLinked',
  approval_review_stale: 'changedMeanwhile',
  approval_review_digest_required: 'changedMeanwhile',
  native_artifact_package_too_large: 'tooLarge',
  native_artifact_open_failed: 'noOpener',
  native_artifact_saved_copy_missing: 'gone',
  native_artifact_save_destination_expired: 'chooseAgain',
  native_artifact_digest_mismatch: 'damaged',
  artifact_deliver_project_folder: 'inProject',
  project_update_conflict: 'projectChanged',
  native_artifact_watch_timeout: 'tooLate',
  device_task_expired: 'tooLate',
};

/** Why something was not saved, in words; null when it was, or when the person ended it. */
export function failureOf({ command, refusal }: OnItsWay, t: Spoken<typeof artifactWords>) {
  if (refusal) return BY_PERSON.has(refusal.code ?? '') ? null : told(refusal, t);
  if (!command || !['failed', 'expired', 'cancelled'].includes(command.phase)) return null;
  if (BY_PERSON.has(command.failureCode ?? '')) return null;
  const { done, total } = command.files;
  const { text, code } = told(
    { success: false, ...(command.failureCode && { code: command.failureCode }) },
    t,
    command,
  );
  return { text: total > 1 && done > 0 ? t.someMissing(done, total, text) : text, code };
}

function told({ code = '', error }: Refusal, t: Spoken<typeof artifactWords>, command?: NativeArtifactCommand) {
  const known = (text: string) => ({ text, code: null });
  if (command?.trouble === 'disk_full') return known(t.diskFull);
  if (command?.trouble === 'not_writable') return known(t.notWritable);
  if (command?.trouble === 'file_in_use') return known(t.fileInUse);
  if (command?.trouble === 'folder_gone') return known(t.folderGone);
  const words = Object.hasOwn(WORDS, code) ? WORDS[code] : undefined;
  if (words) return known(t[words]);
  // Core's own sentence, where there is one, says why.
  return { text: error && !WORDLESS.test(error) ? t.notSavedSince(error) : t.notSaved, code: code || null };
}
