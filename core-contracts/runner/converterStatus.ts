/**
 * Whether the Runner's document converter may be used here, and which check it failed. Nothing counts as passed that
 * was not said so.
 * `RUNNER_CONVERTER_REASON_CHECK`, `RUNNER_DOCUMENT_OCR_LIMITS`, `reason` and `version` are assumed.
 */
import { exact, isRecord, list, nullable, orNull, own, record, where } from '../../shared/reading/read.ts';
import { any, bool, like, object, oneOf, text } from '../../shared/reading/values.ts';
import { runnerTime } from './forms.ts';

export const RUNNER_CONVERTER_STATUS_METHOD = 'documents.converterStatus';
/** In a Runner's hello: it answers the method. */
export const RUNNER_CONVERTER_STATUS_FEATURE = 'documents.converter_status.v1';
export const RUNNER_CONVERTER_CHECKS = ['signature', 'patchVersion', 'sandbox', 'conversion'] as const;
type Check = (typeof RUNNER_CONVERTER_CHECKS)[number];
export type ConverterCheckState = 'passed' | 'failed' | 'not_run' | 'unknown';
export type ConverterChecks = Record<Check, ConverterCheckState>;

/** The check that a reason marks as failed. */
export const RUNNER_CONVERTER_REASON_CHECK: Readonly<Record<string, Check>> = {
  converter_signature_invalid: 'signature',
  converter_version_unpatched: 'patchVersion',
  converter_sandbox_unavailable: 'sandbox',
  converter_conversion_failed: 'conversion',
};
const CHECK_OF_REASON = new Map(Object.entries(RUNNER_CONVERTER_REASON_CHECK));

/** The keys of the section `documents.ocr` in the Runner's settings. */
export const RUNNER_DOCUMENT_OCR_CONFIG_KEYS = ['enabled', 'pagesPerDocument', 'languages'] as const;
export const RUNNER_DOCUMENT_OCR_LIMITS = { pagesPerDocumentDefault: 20, pagesPerDocumentMax: 500 } as const;

const reason = like(/^[a-z][a-z0-9_]{0,95}$/);
const version = like(/^[0-9A-Za-z][0-9A-Za-z.+_-]{0,63}$/);
const told = oneOf(['passed', 'failed', 'not_run']);

const status = where(
  exact({
    available: bool,
    installed: bool,
    refreshed: bool,
    reason: nullable(reason),
    version: nullable(version),
    checks: list(record({ name: text(), state: oneOf(['passed', 'failed', 'not_run', 'skipped_test_only']) }), 4, 4),
    allowedVersions: list(version, 32),
    checkedAt: runnerTime,
    converterId: any, // assumed, with the two below
    platform: any,
    sandboxProvider: any,
  }),
  ({ checks }) => checks.every(({ name }, at) => name === RUNNER_CONVERTER_CHECKS[at]),
);
/** In their sorted order. */
export const RUNNER_CONVERTER_STATUS_KEYS = [
  'allowedVersions',
  'available',
  'checkedAt',
  'checks',
  'converterId',
  'installed',
  'platform',
  'reason',
  'refreshed',
  'sandboxProvider',
  'version',
] as const;

const checksOf = (stateOf: (check: Check, at: number) => ConverterCheckState) =>
  Object.fromEntries(RUNNER_CONVERTER_CHECKS.map((check, at) => [check, stateOf(check, at)])) as ConverterChecks;

export interface ConverterFacts {
  /** Null when nothing was said. */
  available: boolean | null;
  reason: string | null;
  version: string | null;
  checks: ConverterChecks;
}
export interface ConverterStatus extends ConverterFacts {
  available: boolean;
  installed: boolean;
  allowedVersions: string[];
  checkedAt: string;
  refreshed: boolean;
}

export function parseDocumentsConverterStatus(value: unknown): ConverterStatus | null {
  const read = status(value);
  if (!read) return null;
  const { available, installed, refreshed, allowedVersions, checkedAt, checks } = read;
  return {
    available,
    reason: available ? null : read.reason,
    version: read.version,
    checks: checksOf((_, at) => told(checks[at]?.state) ?? 'not_run'),
    installed,
    allowedVersions,
    checkedAt,
    refreshed,
  };
}

/** Of the Runner's own trial of the converter. */
export function converterChecksFromProbe(value: unknown): ConverterFacts | null {
  if (!isRecord(value)) return null;
  const available = bool(own(value, 'available')) ?? null;
  const why = available === false ? (reason(own(value, 'reason')) ?? null) : null;
  const states = object(own(value, 'checks')) ?? {};
  const failed = why === null ? undefined : CHECK_OF_REASON.get(why);
  return {
    available,
    reason: why,
    version: version(own(value, 'version')) ?? null,
    checks: checksOf(check => (check === failed ? 'failed' : (told(own(states, check)) ?? 'unknown'))),
  };
}

const conversion = record({ converterId: text(undefined, 0), converterVersion: orNull(version) });

/** Of the reading of one document: the converter is used only after all four checks. */
export function converterChecksFromReading(value: unknown): ConverterFacts | null {
  if (!isRecord(value)) return null;
  const used = conversion(own(value, 'conversion'));
  if (used) return { available: true, reason: null, version: used.converterVersion, checks: checksOf(() => 'passed') };
  const why = reason(own(value, 'converterReason'));
  return why === undefined ? null : converterChecksFromProbe({ available: false, reason: why });
}
