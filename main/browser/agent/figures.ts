/** Prices and other numbers that tell what somebody agrees to. Also read in the pages themselves. */

/** Beside a number it makes a price. */
const CURRENCY = [
  '(?:(?:\\b[a-z]{1,3})?\\p{Sc}',
  '(?<!\\p{L})(?:eur|usd|gbp|chf|cny|rmb|jpy|cad|aud|hkd|sgd|inr|sek|nok|dkk|pln|czk|huf',
  'aed|sar|qar|zar|myr|idr|thb|krw|twd|nzd|rm|rp|kr|zł|kč|ft|lei|rs|tl|лв|грн|руб)(?!\\p{L})\\.?)',
].join('|');
/** Only behind one: "A house for one euro", and then 5 comments. */
const IN_WORDS = '[元圆円원]|(?<!\\p{L})(?:euros?|dollars?)(?!\\p{L})';
/** Thousands may stand apart, as in "1 234,56". */
const AMOUNT = "(?:(?<![\\d.,:])\\d{1,3}(?:\\s\\d{3})+(?:[.,]\\d+)?(?!\\d)|\\d(?:[\\d.,'’]*\\d)?)";
/** "149,-" is one without any currency. */
export const PRICE = `(?:${CURRENCY}\\s*${AMOUNT}|${AMOUNT}\\s*(?:[.,:][-–—](?!\\d)|${CURRENCY}|${IN_WORDS}))`;

/** Of an account or an order. What counts something is shorter, or has signs between its digits. */
export const LONG_NUMBER = '(?<![\\d.,:])(?:\\d{4}(?:[ -]\\d{4})+|\\d{5,})(?![.,:]?\\d)';
