/** Beside a number it makes a price. */
export const CURRENCY = '(?:\\p{Sc}|[元圆円]|\\b(?:eur|euros?|usd|dollars?|gbp|chf|cny|rmb|jpy)\\b)';
