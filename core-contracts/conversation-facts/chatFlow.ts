/** All values here are assumed. */

/** How Core writes a commentary that it does not store word for word. */

/** Stands where Core hid a secret. */
export const COMMENTARY_REDACTION_MARK = /\[redacted\]/i;
/** Ends a commentary that Core shortened. */
export const COMMENTARY_CUT_MARK = '…';
/** The longest secret that such a mark hides, white space not counted. */
export const REDACTION_GAP_MAX = 512;
