/** What a refused or failed request to create a run means, and the models that may stand in for the chosen one. */
import {
  RUN_MODEL_POLICY_CANDIDATE_LIMIT,
  RUN_MODEL_POLICY_MAX_PRICE_USD,
} from '../../core-contracts/run-stream/runCreate.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { code, like } from '../../shared/reading/values.ts';

export { RUN_MODEL_POLICY_CANDIDATE_LIMIT };

const safeCode = code(120);
const MESSAGE_CHARACTERS = 400;
/** The same request may go through a moment later. */
const TRANSIENT: ReadonlySet<number> = new Set([408, 425, 429]);
/** A run with this identity may exist already. */
const IDENTITY_CONFLICT = /_(?:idempotency|unique)_conflict$/;

const textIn = (body: unknown, key: string): string | null => {
  if (!isRecord(body)) return null;
  const { error } = body;
  return [own(body, key), isRecord(error) && own(error, key)].find(value => typeof value === 'string') ?? null;
};

export const runCreateFailureCode = (body: unknown): string | null => safeCode(textIn(body, 'code')) ?? null;

function messageIn(body: unknown): string | null {
  const message = textIn(body, 'message')?.trim();
  return message ? [...message].slice(0, MESSAGE_CHARACTERS).join('') : null;
}

export type QuotaRefusalSelection = 'video' | 'image' | 'text';
interface QuotaRefusal {
  code: string;
  requiredTier?: string | null;
}

/** Which choice of a model brought in the tier that the plan lacks. */
export function quotaRefusalSelection(refusal: QuotaRefusal): QuotaRefusalSelection | null {
  const { requiredTier } = refusal;
  if (refusal.code !== 'plan_tier_required' || !requiredTier) return null;
  return requiredTier === 'video' || requiredTier === 'image' ? requiredTier : 'text';
}

export interface RunCreatePreflightRefusal<Quota> {
  code: string;
  status: number;
  message: string | null;
  quotaRefusal: (Quota & { selection: QuotaRefusalSelection | null }) | null;
}

/** Core's refusal from before it wrote anything; null when the run may exist or may still be created. */
export function runCreatePreflightRefusal<Quota extends QuotaRefusal>(
  status: number,
  body: unknown,
  _sent: unknown,
  parseQuota: (body: unknown) => Quota | null,
): RunCreatePreflightRefusal<Quota> | null {
  if (!Number.isInteger(status) || status < 400 || status > 499 || TRANSIENT.has(status)) return null;
  const refused = runCreateFailureCode(body);
  if (refused === null || IDENTITY_CONFLICT.test(refused)) return null;
  const quota = status === 402 ? parseQuota(body) : null;
  return {
    code: refused,
    status,
    message: messageIn(body),
    quotaRefusal: quota && { ...quota, selection: quotaRefusalSelection(quota) },
  };
}

/** A create that failed without a refusal: whether the run exists has to be found out. */
export class RunCreateHttpError extends Error {
  override readonly name = 'RunCreateHttpError';
  readonly status: number;
  readonly code: string | null;
  /** From when Core takes messages again, where it has had too many. */
  retryAt?: number;

  constructor(message: string, status: number, body: unknown) {
    super(message);
    this.status = status;
    this.code = runCreateFailureCode(body);
  }
}

const modelId = like(/^[A-Za-z0-9_.:/@-]{1,512}$/);

export interface RunModelPolicy {
  mode: 'controlled_substitution';
  candidates: string[];
  /** Of a million tokens. */
  maxPricePerMillionUsd?: number | null;
  data?: { denyDataCollection: boolean; zeroDataRetention: boolean };
}

/** One entry that is malformed or repeated refuses the policy: it never grants more than the user chose. */
export function normalizeRunModelPolicy(value: unknown): RunModelPolicy | null {
  if (!isRecord(value) || value.mode !== 'controlled_substitution' || !Array.isArray(value.candidates)) return null;
  const candidates = [...new Set(value.candidates.filter(one => modelId(one) !== undefined))] as string[];
  const { length } = candidates;
  if (length === 0 || length > RUN_MODEL_POLICY_CANDIDATE_LIMIT || length !== value.candidates.length) return null;
  const price = own(value, 'maxPricePerMillionUsd') as number | null | undefined;
  const isPrice = Number.isFinite(price) && price! > 0 && price! <= RUN_MODEL_POLICY_MAX_PRICE_USD;
  if (price !== undefined && price !== null && !isPrice) return null;
  const data = own(value, 'data') as JsonRecord;
  return {
    mode: 'controlled_substitution',
    candidates,
    ...(price !== undefined && { maxPricePerMillionUsd: price }),
    ...(isRecord(data) && {
      data: {
        denyDataCollection: data.denyDataCollection === true,
        zeroDataRetention: data.zeroDataRetention === true,
      },
    }),
  };
}

/** Into how many parts a long message was split, from the name of one of them. */
export function markdownChunkTotalOfFileName(fileName: unknown): number | null {
  const [, total] = (typeof fileName === 'string' && /^message-part-\d+-of-(\d+)\.md$/.exec(fileName)) || [];
  const count = Number(total);
  return Number.isSafeInteger(count) && count > 0 ? count : null;
}
