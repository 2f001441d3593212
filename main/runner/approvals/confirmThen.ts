/** Asks the person in a box of the system, for facts that were read a moment ago, and gives the proof for the Runner. */
import type {
  NativeConfirmationSubject,
  NativeDialogConfirmation,
} from '../../../core-contracts/runner/approvals/nativeConfirmation.ts';
import type { NativeApprovalConfirmer, NativeConfirmRefusal } from '../../approvals/nativeApprovalConfirm.ts';
import type { NativeConfirmPrompt } from '../../approvals/nativeConfirmText.ts';
import { hostError } from '../connection/hostError.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';

/** Null where nothing can be confirmed natively. */
export type Confirmer = Pick<NativeApprovalConfirmer, 'automation' | 'confirm'> | null;

/** What a refusal is called by the operation that asked. */
export interface RefusalCodes {
  cancelled: string;
  automated: string;
  unavailable: string;
  tooLong?: string;
}

export interface NativeQuestion {
  confirmer: Confirmer;
  /** Its key signs the proof, which counts on this connection alone. */
  connection: RunnerConnection;
  prompt: NativeConfirmPrompt;
  subject: NativeConfirmationSubject;
  codes: RefusalCodes;
  /**
   * Throws once what it asks is over or belongs to nobody who is here. Looked at before the box comes, since its facts had to
   * be read, and after its answer, since it may have stood open for minutes.
   */
  stillAsked(): unknown;
  /** Closes the box: what it asks is over. */
  closes?: AbortSignal;
  /** Hears of a refusal before it is thrown. */
  refused?(code: NativeConfirmRefusal): unknown;
}

/** Throws a `HostError`. */
export async function personConfirmation(question: NativeQuestion): Promise<NativeDialogConfirmation> {
  const { confirmer, connection, prompt, subject, codes, stillAsked, closes, refused } = question;
  if (!confirmer) throw hostError(codes.unavailable);
  stillAsked();
  const answer = await confirmer.confirm(prompt, subject, connection.hello.nativeConfirmationKey, closes);
  if (answer.ok) {
    stillAsked();
    return answer.confirmation;
  }
  await refused?.(answer.code);
  const { cancelled, automated, unavailable, tooLong = unavailable } = codes;
  const of = {
    native_dialog_cancelled: cancelled,
    automation_context: automated,
    native_confirmation_unavailable: unavailable,
    native_confirmation_text_too_long: tooLong,
  };
  throw hostError(of[answer.code]);
}
