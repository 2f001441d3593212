import {
  CONTENT_REPORT_NOTE_MAX,
  CONTENT_REPORT_REASONS,
  CONTENT_REPORT_TARGET_ID,
  CONTENT_REPORT_TARGET_KINDS,
} from '../../core-contracts/account/contentReports.ts';
import { ifReads, type Read, record, to } from '../../shared/reading/read.ts';
import { cut, like, oneOf, text } from '../../shared/reading/values.ts';

const ContentReport = record({
  targetKind: oneOf(CONTENT_REPORT_TARGET_KINDS),
  targetId: like(CONTENT_REPORT_TARGET_ID),
  reason: oneOf(CONTENT_REPORT_REASONS),
  note: ifReads(to(text(), note => cut(note.trim(), CONTENT_REPORT_NOTE_MAX) || undefined)),
});
export type ContentReport = Read<typeof ContentReport>;

/** The report that a page means, with nothing else of what it sent; null when it is none. */
export const contentReportBody = (body: unknown): ContentReport | null => ContentReport(body) ?? null;
