/**
 * Forms that all records of browsers share which somebody watches or drives from elsewhere.
 * `code` and `label` are assumed.
 */
import { type Reader, where } from '../../shared/reading/read.ts';
import { like, line, number, text } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { IN_APP_BROWSER_TAB_ID } from '../run-step-facts/browser/browserAction.ts';

export const tabId = like(IN_APP_BROWSER_TAB_ID);
export const conversationId = like(ID_FORMS.conversationId);
export const code = like(/^[A-Za-z0-9_.:-]{1,128}$/);

/** A place in the viewport, from its left or upper edge at 0 to the other at 1. */
export const fraction = number(0, 1);

/** An `http` or `https` address, kept as sent. */
export const webAddress: Reader<string> = where(
  text(8_192),
  value => /^https?:\/\/[^\s/]/i.test(value) && URL.canParse(value),
);

/** A page's own words on one line, which may have white space at their ends and may be none. */
export const pageWords = (max: number): Reader<string> =>
  where(text(max, 0), value => !/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/.test(value));
/** The same, with something in it that can be read. */
export const shownName = (max: number): Reader<string> => where(pageWords(max), value => value.trim() !== '');
/** Canonical text on one line. */
export const label = line(200);
