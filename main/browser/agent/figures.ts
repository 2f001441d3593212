/** Prices and other numbers that tell what somebody agrees to. Also read in the pages themselves. */

/** Beside a number it makes a price. */
const CURRENCY =
  '(?:(?:\\b[a-z]{1,3})?\\p{Sc}|[元圆円]|\\b(?:eur|euros?|usd|dollars?|gbp|chf|cny|rmb|jpy|cad|aud|hkd|sgd|inr|sek|nok|dkk|pln)\\b)';
const AMOUNT = "\\d(?:[\\d.,'’]*\\d)?";
export const PRICE = `(?:${CURRENCY}\\s*${AMOUNT}|${AMOUNT}\\s*${CURRENCY})`;

/** Of an account or an order. What counts something is shorter, or has signs between its digits. */
export const LONG_NUMBER = '(?<![\\d.,:])(?:\\d{4}(?:[ -]\\d{4})+|\\d{5,})(?![.,:]?\\d)';
