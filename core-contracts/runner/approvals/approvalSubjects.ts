/**
 * What the Runner says about the thing that it asks for. A fact without its form is left out, never shown in part.
 * The forms of `secretRef`, of `hostKeySha256` (as ssh-keygen writes it) and of the site that may be allowed are
 * assumed.
 */
import {
  defaulted,
  exact,
  isRecord,
  type JsonRecord,
  optional,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
} from '../../../shared/reading/read.ts';
import { bool, count, digest, https, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { ATTACHMENT_ID } from '../../factValues.ts';
import { counted, fileBatchId, runnerCode, runnerId, shownLine } from '../forms.ts';
import { LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS, LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS } from '../limits.ts';
import type { LocalApprovalKind } from './approvalKinds.ts';
import { secretToken } from './approvalTokens.ts';
import {
  type ReconcileFacts,
  type SuggestedFolderSetting,
  sanitizeReconcileFacts,
  sanitizeSuggestedFolderSetting,
  sanitizeTaskScopeOffer,
  type TaskScopeOfferV1,
} from './taskScope.ts';

/** Somebody else's words on one line; what would vanish whole stays as it came. */
const words = (max: number): Reader<string> => to(text(max), value => onOneLine(value).trim() || value);
const prompt = to(text(200, 0), value => onOneLine(value).trim());
/** Null when it is missing; a value without its form makes the whole record unreadable. */
const maybe = <T>(read: Reader<T>): Reader<T | null> => defaulted(read as Reader<T | null>, () => null);

const vpn = to(
  exact({
    provider: runnerCode,
    profile: words(128),
    takeover: maybe(runnerCode),
    authUrl: maybe(https(2_048)),
    prompt: maybe(prompt),
    echo: optional(bool),
    secretToken: optional(secretToken),
  }),
  ({ secretToken: _, ...facts }) => ({ ...facts, prompt: facts.prompt || null, echo: facts.echo === true }),
);
export type ApprovalVpnFacts = Read<typeof vpn>;
export const sanitizeApprovalVpnFacts = orNull(vpn);

const source = { kind: is('attachment'), attachmentId: like(ATTACHMENT_ID), fileName: words(255) };
const targetSource = exact(source);
const credentialSource = to(
  exact({ ...source, secretRef: like(/^[A-Za-z0-9_.:-]{1,200}$/) }),
  ({ secretRef: _, ...file }) => file,
);
const sealKey = exact({
  alg: is('p256-hkdf-sha256-a256gcm'),
  keyId: like(/^sseal_[0-9a-f]{32}$/),
  publicKey: like(/^[A-Za-z0-9_-]{87}$/),
});
const ssh = to(
  exact({
    host: words(253),
    port: int(1, 65_535),
    username: words(64),
    hostKeySha256: maybe(like(/^SHA256:[A-Za-z0-9+/]{43}=?$/)),
    secretKind: maybe(runnerCode),
    prompt: maybe(prompt),
    echo: optional(bool),
    targetSource: maybe(targetSource),
    credentialSource: maybe(credentialSource),
    secretToken: optional(secretToken),
    sealKey: optional(sealKey),
  }),
  ({ secretToken: _, sealKey: __, ...facts }) => ({
    ...facts,
    prompt: facts.prompt || null,
    echo: facts.echo === true,
  }),
);
export type ApprovalSshFacts = Read<typeof ssh>;
export const sanitizeApprovalSshFacts = orNull(ssh);

/** The site of a browser action may be allowed for the rest of the task. */
const siteGrantOffer = exact({
  site: like(/^(?:https?:\/\/)?[a-z0-9][a-z0-9.-]{0,252}(?::\d{1,5})?$/),
  category: runnerCode,
});
export type BrowserSiteGrantOffer = Read<typeof siteGrantOffer>;
export const sanitizeBrowserSiteGrantOffer = orNull(siteGrantOffer);

const MANY = 1_000_000;
const capped = to(count, value => Math.min(value, MANY));
const atLeastOne = (key: string, read: Reader<number>) => (batch: JsonRecord) => read(own(batch, key)) || undefined;
const fileBatch = record({
  batchId: fileBatchId,
  origin: oneOf(['agent', 'core_command', 'isolated_copy']),
  deletes: capped,
  moves: capped,
  creates: capped,
  modifies: capped,
  listDigest: digest,
  bindingDigest: digest,
  runOriginalsSoFar: capped,
  reviewRequired: bool,
  outside: or(capped, 0),
  /** How many calls were put together to this batch. */
  calls: or(int(1, 64), 1),
});
type OptionalCount =
  | 'outsideDirs'
  | (typeof LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS)[number]
  | (typeof LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS)[number];
export type ApprovalFileBatch = Read<typeof fileBatch> & Partial<Record<OptionalCount, number>>;

export function sanitizeApprovalFileBatch(value: unknown): ApprovalFileBatch | null {
  const facts = fileBatch(value);
  if (!facts || !isRecord(value)) return null;
  const some = (keys: readonly string[], read: Reader<number>) =>
    keys.map(key => [key, atLeastOne(key, read)(value)]).filter(([, amount]) => amount);
  return {
    ...facts,
    ...Object.fromEntries([
      ...some(['outsideDirs', ...LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS], capped),
      ...some(LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS, count),
    ]),
  };
}

const toolCode = like(/^[a-z0-9_.:-]{1,128}$/);
const fact = shownLine(200);

/** A control tool, what it works on, and what that does. */
export interface AppControlFacts {
  appTool?: string;
  target?: string;
  impact?: string;
}
export function appControlSubjectOf(subject: JsonRecord): AppControlFacts {
  const appTool = toolCode(own(subject, 'appTool'));
  const target = fact(own(subject, 'target'));
  const impact = fact(own(subject, 'impact'));
  return { ...(appTool && { appTool }), ...(target && { target }), ...(impact && { impact }) };
}

const runGrant = record({
  runId: runnerId,
  bindingGeneration: counted(1),
  policyRevision: counted(),
  bindingDigest: digest,
});
/** Which task would leave the sandbox, and under which binding and policy. */
export interface RunGrantFacts {
  runGrant?: Read<typeof runGrant>;
}
export function runGrantSubjectOf(kind: LocalApprovalKind, subject: JsonRecord): RunGrantFacts {
  const facts = kind === 'run_unsandboxed_grant' ? runGrant(own(subject, 'runGrant')) : undefined;
  return facts ? { runGrant: facts } : {};
}

export interface TaskScopeApprovalFacts {
  /** What the card offers beside the approval. */
  scopeOffer?: TaskScopeOfferV1;
  /** What the card is about. */
  taskScope?: TaskScopeOfferV1;
  reconcile?: ReconcileFacts;
  suggestedFolderSetting?: SuggestedFolderSetting;
}
export function taskScopeApprovalFactsOf(
  kind: LocalApprovalKind,
  subject: JsonRecord,
  params: JsonRecord,
): TaskScopeApprovalFacts {
  const isGrant = kind === 'task_scope_grant';
  const scope = sanitizeTaskScopeOffer(own(subject, isGrant ? 'taskScope' : 'scopeOffer'));
  const reconcile = sanitizeReconcileFacts(own(params, 'reconcile'));
  const setting = kind === 'network' ? sanitizeSuggestedFolderSetting(own(params, 'suggestedFolderSetting')) : null;
  return {
    ...(scope && (isGrant ? { taskScope: scope } : { scopeOffer: scope })),
    ...(reconcile && { reconcile }),
    ...(setting && { suggestedFolderSetting: setting }),
  };
}

const origin = exact({ surface: runnerCode, viaRelay: is(true), actor: optional(runnerCode) });
/** Where the work was begun that asks, when that was not this computer. */
export type ApprovalOrigin = Read<typeof origin>;
export const sanitizeApprovalOrigin = orNull(origin);

const operation = like(/^[a-z0-9_.:-]{1,64}$/);
const evidence = record({
  operation,
  target: to(text(), value => (value.trim() && value.replace(/[\u0000-\u001f\u007f]/g, '').slice(0, 200)) || undefined),
});
export type SandboxEvidence = Read<typeof evidence>;
/** What the sandbox refused. */
export const sandboxEvidenceOf = (value: unknown): SandboxEvidence[] | null => {
  const items = readable(evidence, { keep: 4 })(value) ?? [];
  return items.length > 0 ? items : null;
};

const operations = readable(operation, { keep: 8 });
export const sanitizeSandboxSignal = orNull(
  record({
    source: or(is('seatbelt_log'), 'unavailable' as const),
    denials: or(capped, 0),
    protectedDenials: or(capped, 0),
    operations: self(signal => operations(own(signal, 'operations')) ?? []),
  }),
);
