/** A question of the Runner as this application holds it and as its card shows it. It never has a secret's token. */
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { digest, object, oneOf, text } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { IN_APP_BROWSER_OUT_OF_BOUNDS } from '../../run-step-facts/browser/browserAction.ts';
import { type ApprovalRecoverabilityFacts, approvalRecoverabilityFacts } from '../files/approvalFacts.ts';
import { approvalId, rootId, runnerId, shownLine } from '../forms.ts';
import { LOCAL_APPROVAL_KINDS, type LocalApprovalKind } from './approvalKinds.ts';
import {
  type AppControlFacts,
  type ApprovalFileBatch,
  type ApprovalOrigin,
  type ApprovalSshFacts,
  type ApprovalVpnFacts,
  appControlSubjectOf,
  type BrowserSiteGrantOffer,
  type RunGrantFacts,
  runGrantSubjectOf,
  type SandboxEvidence,
  sandboxEvidenceOf,
  sanitizeApprovalFileBatch,
  sanitizeApprovalOrigin,
  sanitizeApprovalSshFacts,
  sanitizeApprovalVpnFacts,
  sanitizeBrowserSiteGrantOffer,
  type TaskScopeApprovalFacts,
  taskScopeApprovalFactsOf,
} from './approvalSubjects.ts';
import { type PermissionRule, sanitizePermissionRule } from './permissionPolicy.ts';

export interface LocalApprovalRequest
  extends ApprovalRecoverabilityFacts,
    AppControlFacts,
    RunGrantFacts,
    TaskScopeApprovalFacts {
  approvalId: string;
  kind: LocalApprovalKind;
  rootId: string | null;
  runId: string | null;
  /** What is approved, whole and on one line. */
  subject: string;
  /** The digest to which the Runner binds the approval. */
  entryDigest: string | null;
  /** What may be remembered: nothing wider is ever made up here. */
  suggestedRule: PermissionRule | null;
  effectiveNetwork: string | null;
  contentSummary?: string;
  sandboxEvidence?: SandboxEvidence[];
  /** What an act in the browser comes to; missing for one that a later version adds. */
  category?: BrowserActCategory;
  siteGrantOffer?: BrowserSiteGrantOffer;
  batch?: ApprovalFileBatch;
  vpn?: ApprovalVpnFacts;
  ssh?: ApprovalSshFacts;
  origin?: ApprovalOrigin;
}

export type BrowserActCategory = (typeof IN_APP_BROWSER_OUT_OF_BOUNDS)[number];

const kindOf = oneOf(LOCAL_APPROVAL_KINDS);
const categoryOf = oneOf(IN_APP_BROWSER_OUT_OF_BOUNDS);

/** Of a write outside the folder: what would be written. */
export function outsideRootSubjectOf(kind: LocalApprovalKind, subject: JsonRecord): { contentSummary?: string } {
  if (kind !== 'write_outside_root' || approvalRecoverabilityFacts(kind, subject).outsideRootAction) return {};
  const contentSummary = shownLine(200)(own(subject, 'detail'));
  return contentSummary ? { contentSummary } : {};
}

/** Line breaks stay visible: two commands must not read as one. */
const whole = (value: unknown): string => onOneLine((text()(value) ?? '').trim().replace(/\r\n|[\r\n]/g, ' ⏎ '));

/** The Runner's own summary, or the most telling member of what it sent. */
function subjectText(subject: unknown): string {
  const facts = object(subject);
  if (!facts) return whole(subject);
  const members = ['summary', 'command', 'operation', 'label', 'tool', 'path', 'detail', 'target']; // assumed
  return members.map(member => whole(own(facts, member))).find(words => words !== '') ?? '';
}

/** Of the Runner's `approval.request`; null when it names no approval of a known kind. */
export function readApprovalRequest(value: unknown): LocalApprovalRequest | null {
  const params = object(value) ?? {};
  const id = approvalId(own(params, 'approvalId'));
  const kind = kindOf(own(params, 'kind'));
  if (!id || !kind) return null;
  const subject = object(own(params, 'subject')) ?? {};
  const given = (key: string) => own(params, key) ?? own(subject, key);
  return {
    approvalId: id,
    kind,
    rootId: rootId(given('rootId')) ?? null,
    runId: runnerId(given('runId')) ?? null,
    subject: subjectText(own(params, 'subject')),
    entryDigest: digest(given('entryDigest')) ?? null,
    suggestedRule: sanitizePermissionRule(given('suggestedRule')),
    effectiveNetwork: shownLine(200)(given('effectiveNetwork')) ?? null,
    ...approvalRecoverabilityFacts(kind, subject, own(params, 'detail')),
    ...outsideRootSubjectOf(kind, subject),
    ...appControlSubjectOf(subject),
    ...runGrantSubjectOf(kind, subject),
    ...taskScopeApprovalFactsOf(kind, subject, params),
    ...present('sandboxEvidence', sandboxEvidenceOf(own(subject, 'sandboxEvidence'))),
    ...present('origin', sanitizeApprovalOrigin(own(subject, 'origin'))),
    ...(kind === 'browser_action' && {
      ...present('category', categoryOf(own(subject, 'category')) ?? null),
      ...present('siteGrantOffer', sanitizeBrowserSiteGrantOffer(own(subject, 'siteGrantOffer'))),
    }),
    ...(kind === 'file_batch' && present('batch', sanitizeApprovalFileBatch(own(subject, 'batch')))),
    ...(kind.startsWith('vpn_') && present('vpn', sanitizeApprovalVpnFacts(own(subject, 'vpn')))),
    ...(kind.startsWith('ssh_') && present('ssh', sanitizeApprovalSshFacts(own(subject, 'ssh')))),
  };
}

const present = <Key extends string, T>(key: Key, value: T | null) =>
  (value === null ? {} : { [key]: value }) as { [K in Key]?: T };
