/**
 * High risks of the Local Runner are confirmed in a box of the system: whoever controls the window could click its cards.
 * Only the person's yes there makes the proof that the Runner checks.
 */
import { createHmac, randomBytes } from 'node:crypto';
import {
  LOCAL_NATIVE_CONFIRMATION_LIMITS,
  type NativeConfirmationSubject,
  type NativeDialogConfirmation,
  nativeConfirmationMaterial,
} from '../../core-contracts/runner/approvals/nativeConfirmation.ts';
import { isRunnerDigest } from '../../core-contracts/runner/forms.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { createOpenQuestions } from '../shared/native/openQuestions.ts';
import { type PersonAsked, refusesAutomation } from '../shared/native/personAsked.ts';
import {
  type NativeConfirmPrompt,
  nativeConfirmDecisionText,
  nativeConfirmDialogOptions,
} from './nativeConfirmText.ts';

/** A longer text would not fit into a box: nobody approves what was cut. */
export const NATIVE_CONFIRM_TEXT_LIMIT = 6_000;
export const NATIVE_CONFIRM_DIALOG_MAX_MS = 10 * 60 * 1_000;
const LIFETIME_MS = Math.min(60_000, LOCAL_NATIVE_CONFIRMATION_LIMITS.ttlMs);

export type NativeConfirmRefusal =
  | 'automation_context'
  | 'native_confirmation_unavailable'
  | 'native_confirmation_text_too_long'
  | 'native_dialog_cancelled';
export type NativeConfirmResult =
  { ok: true; confirmation: NativeDialogConfirmation } | { ok: false; code: NativeConfirmRefusal };

export type NativeApprovalConfirmer = ReturnType<typeof createNativeApprovalConfirmer>;

export interface NativeApprovalConfirmerOptions {
  person: PersonAsked;
  locale?(): string;
  /** Aborts when the session that is there now ends: nobody confirms for the next one. */
  sessionSignal?(): AbortSignal;
  clock?: Clock;
  nonce?(): string;
  dialogMaxMs?: number;
}

const NEVER = new AbortController().signal;

export function mintNativeConfirmation(
  key: string,
  subject: NativeConfirmationSubject,
  { nonce, expiresAt }: Pick<NativeDialogConfirmation, 'nonce' | 'expiresAt'>,
): NativeDialogConfirmation {
  const material = nativeConfirmationMaterial(subject, { nonce, expiresAt });
  const mac = createHmac('sha256', Buffer.from(key, 'hex')).update(material).digest('hex');
  return { kind: 'native_dialog', nonce, expiresAt, mac };
}

export function createNativeApprovalConfirmer({
  person,
  locale = () => 'en',
  sessionSignal = () => NEVER,
  clock = systemClock,
  nonce = () => randomBytes(16).toString('hex'),
  dialogMaxMs = NATIVE_CONFIRM_DIALOG_MAX_MS,
}: NativeApprovalConfirmerOptions) {
  const { log } = person;
  const questions = createOpenQuestions({ clock, limitMs: dialogMaxMs });
  const refuse = (code: NativeConfirmRefusal): NativeConfirmResult => ({ ok: false, code });

  async function confirm(
    prompt: NativeConfirmPrompt,
    subject: NativeConfirmationSubject,
    key: string | null,
    /** Aborts when what it asks is over. */
    closes: AbortSignal = NEVER,
  ): Promise<NativeConfirmResult> {
    if (refusesAutomation(person, 'High-risk approval refused')) return refuse('automation_context');
    if (!isRunnerDigest(key)) return refuse('native_confirmation_unavailable');
    if (nativeConfirmDecisionText(prompt).length > NATIVE_CONFIRM_TEXT_LIMIT) {
      log.warn('Native confirmation refused: the text to approve is too long to show completely in a system dialog.');
      return refuse('native_confirmation_text_too_long');
    }
    const label = `${prompt.kind} ${subject.subjectId}`;
    const slot = `${subject.purpose}:${subject.subjectId}`;
    if (questions.isOpen(slot)) log.info(`Native confirmation superseded by a newer request (${label}).`);
    const question = questions.begin(slot, AbortSignal.any([sessionSignal(), closes]));
    try {
      log.info(`Native confirmation showing (${label}).`);
      const box = nativeConfirmDialogOptions(prompt, locale());
      const { response } = await person.showMessageBox({ ...box, signal: question.signal });
      const end = question.over();
      if (end) {
        log.info(`Native confirmation aborted (${label}): ${end === 'timeout' ? 'time limit' : end}`);
        return refuse('native_confirmation_unavailable');
      }
      log.info(`Native confirmation answered (${label}): ${response === 1 ? 'approve' : 'cancel'}`);
      if (response !== 1) return refuse('native_dialog_cancelled');
    } catch (error) {
      log.warn(`Native confirmation failed (${label}): ${error instanceof Error ? error.name : 'unknown'}`);
      return refuse('native_confirmation_unavailable');
    } finally {
      question.done();
    }
    const expiresAt = new Date(clock.now() + LIFETIME_MS).toISOString();
    return { ok: true, confirmation: mintNativeConfirmation(key, subject, { nonce: nonce(), expiresAt }) };
  }

  return { automation: person.automation, confirm };
}
