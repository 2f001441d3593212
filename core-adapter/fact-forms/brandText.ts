/**
 * Fixed progress texts name the product, and Core renamed it. The pinned contract still knows the legacy words, so an
 * event in the current ones is checked in its legacy form; the event that is kept shows what Core wrote.
 */
import { BRAND_PROGRESS_TEXTS, BRAND_TABLE_TEXT_V1 } from '../../core-contracts/assistant-run/brandTexts.ts';
import { isRecord, own, type Reader, refuse } from '../../shared/reading/read.ts';

const CURRENT_NAME = 'VeskBrell ';
const CURRENT_CLAUSE = '; VeskBrell d';

/** A fixed text in its legacy words; at most one place changes. */
export const brandTextV1Legacy = (text: string): string =>
  text.startsWith(CURRENT_NAME)
    ? `Vesk Core ${text.slice(CURRENT_NAME.length)}`
    : text.replace(CURRENT_CLAUSE, '; Core d');

/** Whether a value is this fixed text, in its current or its legacy words. */
export const isBrandTextV1 = (value: unknown, current: string): boolean =>
  value === current || value === brandTextV1Legacy(current);

/** Reads this fixed text, in the words in which Core wrote it. */
export const brandText =
  (current: string): Reader<string> =>
  (value, issues) =>
    isBrandTextV1(value, current) ? (value as string) : refuse(issues);

const publicDetail = (event: unknown): unknown =>
  isRecord(event) && isRecord(event.payload) ? own(event.payload, 'publicDetail') : undefined;

/** The event's public detail when it is in the current words, else the empty text. */
export function currentBrandText(event: unknown): string {
  const text = publicDetail(event);
  return typeof text === 'string' && brandTextV1Legacy(text) !== text ? text : '';
}

export const hasCurrentBrandText = (event: unknown): boolean => currentBrandText(event) !== '';

const withDetail = <Event>(event: Event, publicDetail: string): Event => ({
  ...event,
  payload: { ...(event as { payload: object }).payload, publicDetail },
});

export function withLegacyBrandText<Event>(event: Event): Event {
  const current = currentBrandText(event);
  return current === '' ? event : withDetail(event, brandTextV1Legacy(current));
}

/** Gives a parsed event the words that the event had before it was put into legacy ones. */
export function restoreBrandText<Event>(parsed: Event, original: unknown): Event {
  const current = currentBrandText(original);
  return current === '' ? parsed : withDetail(parsed, current);
}

export const BRAND_PROGRESS_TEXT_V1 = BRAND_PROGRESS_TEXTS.map(text => [text, brandTextV1Legacy(text)] as const);

const pairs = [...BRAND_PROGRESS_TEXT_V1, ...BRAND_TABLE_TEXT_V1];
const currentByLegacy = new Map<string, string>(pairs.map(([current, legacy]) => [legacy, current]));
const legacyByCurrent = new Map<string, string>(pairs);

/** Either form of a known text in its current words; any other text as it is. */
export const brandTextV1Current = (text: string): string => currentByLegacy.get(text) ?? text;
/** A known current text in its legacy words; any other text as it is. */
export const brandTextV1TableLegacy = (text: string): string => legacyByCurrent.get(text) ?? text;
