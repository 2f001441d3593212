/** Reads how much of a document reached the model, for one read of it and for each attachment of a turn. */

import {
  ASSISTANT_RUN_ATTACHMENT_COVERAGE_LIMITS,
  ASSISTANT_RUN_ATTACHMENT_COVERAGE_VIA,
  ASSISTANT_RUN_DOCUMENT_COVERAGE_LIMITS,
  ASSISTANT_RUN_DOCUMENT_COVERAGE_SHEET_LIMITS,
  ASSISTANT_RUN_DOCUMENT_COVERAGE_UNITS,
  COVERAGE_UNIT_MAX,
  DOCUMENT_IDENTITY,
  RANGE_UNITS,
  SHEET_RANGE,
} from '../../../core-contracts/conversation-facts/documentCoverage.ts';
import { sameJson } from '../../../shared/json.ts';
import {
  either,
  exact,
  ifReads,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { attachmentId, deviceLocalRefId, items, tolerant } from '../../fact-forms/forms.ts';

const limits = ASSISTANT_RUN_DOCUMENT_COVERAGE_LIMITS;
const sheetLimits = ASSISTANT_RUN_DOCUMENT_COVERAGE_SHEET_LIMITS;
const turn = ASSISTANT_RUN_ATTACHMENT_COVERAGE_LIMITS;

const rangeOf = <const Unit extends string>(units: readonly Unit[], number: Reader<number>) =>
  where(record({ unit: oneOf(units), from: number, to: number }), range => range.from <= range.to);

const coverageUnit = int(1, COVERAGE_UNIT_MAX);
const range = rangeOf(ASSISTANT_RUN_DOCUMENT_COVERAGE_UNITS, coverageUnit);
export type DocumentCoverageRange = Read<typeof range>;
const ranges = readable(range, { keep: limits.ranges });

const sheet = record({
  name: text(sheetLimits.name, 0),
  range: orNull(like(SHEET_RANGE)),
  blocks: orNull(range),
  delivered: orNull(bool),
});
const sheets = items(sheet, { keep: sheetLimits.sheets });

const documentCoverage = record({
  documentId: orNull(like(DOCUMENT_IDENTITY)),
  version: orNull(like(DOCUMENT_IDENTITY)),
  physicalPages: orNull(coverageUnit),
  printedPageMap: orNull(
    readable(record({ physical: coverageUnit, printed: text(limits.printedLabel, 0) }), { keep: limits.printedPages }),
  ),
  parsedRanges: orNull(ranges),
  deliveredRanges: orNull(ranges),
  modelInputRanges: orNull(ranges),
  truncated: orNull(bool),
  imageOnlyPages: orNull(readable(coverageUnit, { keep: limits.imageOnlyPages })),
  sheets: ifReads(where(sheets, read => read.length > 0)),
});
export type AssistantRunDocumentCoverage = Read<typeof documentCoverage>;

const kind = is('chat_attachment');
/** An attachment that Core holds, or one that stays on the device. */
const documentSource = either(exact({ kind, attachmentId }), exact({ kind, refId: deviceLocalRefId }));
export type AssistantRunDocumentSource = Read<typeof documentSource>;

const attachmentCoverage = to(
  record({
    ordinal: int(0, turn.attachments - 1),
    source: documentSource,
    via: items(oneOf(ASSISTANT_RUN_ATTACHMENT_COVERAGE_VIA), { by: member => member }),
    physicalPages: orNull(int(1, turn.pages)),
    deliveredPages: int(0, turn.pages),
    deliveredRanges: items(rangeOf(RANGE_UNITS, int(1, turn.pages)), { keep: turn.ranges }),
    imageOnlyPages: or(int(0, turn.pages), 0),
    complete: orNull(bool),
  }),
  read => {
    const { physicalPages, deliveredPages, complete } = read;
    // A document counts as read only when its pages prove it.
    const undecided = physicalPages === null || (complete === true && deliveredPages < physicalPages);
    return {
      ...read,
      complete: undecided ? null : complete,
      // A parse in the cloud leaves no ranges of its own.
      ...(read.via.includes('cloud_parse') && { parsedRanges: null }),
    };
  },
);
export type AssistantRunAttachmentCoverage = Read<typeof attachmentCoverage>;

const summary = to(readable(attachmentCoverage, { keep: turn.attachments, by: it => it.ordinal }), attachments =>
  attachments.sort((left, right) => left.ordinal - right.ordinal),
);

export const readRanges = tolerant(ranges);
export const readCoverageSheets = (value: unknown): Read<typeof sheet>[] => sheets(value) ?? [];
export const readAssistantRunDocumentCoverage = tolerant(documentCoverage);
export const readAssistantRunDocumentSource = tolerant(documentSource);
export const readAssistantRunAttachmentCoverage = tolerant(attachmentCoverage);
/** How far each attachment of a turn was read, in the order of the attachments. */
export const readAssistantRunDocumentCoverageSummary = tolerant(summary);

type Summary = readonly AssistantRunAttachmentCoverage[] | null | undefined;
/** Equal by value: the reader writes the keys of every record in one order. */
export const sameAssistantRunDocumentCoverageSummary = (left: Summary, right: Summary): boolean =>
  sameJson(left ?? null, right ?? null);
