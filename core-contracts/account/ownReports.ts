/** The reports that a person has sent, as Core tells them. */ // assumed
import { or, orNull, type Read, record, rows } from '../../shared/reading/read.ts';
import { code, line, oneOf, text, time } from '../../shared/reading/values.ts';
import { CONTENT_REPORT_REASONS, CONTENT_REPORT_TARGET_KINDS } from './contentReports.ts';

const OwnReport = record({
  reportId: line(128),
  targetKind: orNull(oneOf(CONTENT_REPORT_TARGET_KINDS)),
  reason: or(oneOf(CONTENT_REPORT_REASONS), 'other' as const),
  note: orNull(text()),
  /** `open`, `reviewing`, `closed`, and whatever Core may add. */
  status: code(64),
  createdAt: time,
});
export type OwnReport = Read<typeof OwnReport>;
export const OwnReportsAnswer = record({ reports: rows(OwnReport) });
