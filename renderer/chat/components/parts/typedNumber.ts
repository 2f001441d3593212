/** Digits in threes, by commas or points. A single point parts off a fraction. */
const IN_THREES = /^[-+]?\d{1,3}(?:(?:,\d{3})+|(?:\.\d{3}){2,})$/;
const ANY_THREES = /^[-+]?\d{1,3}(?:[.,]\d{3})+$/;

/** As people write a number, with a comma or a point before its fraction; NaN for anything else. */
export function typedNumber(words: string): number {
  const typed = words.normalize('NFKC').replace(/\s/g, '');
  if (IN_THREES.test(typed)) return Number(typed.replace(/[.,]/g, ''));
  const [sign, other] = typed.lastIndexOf(',') > typed.lastIndexOf('.') ? [',', '.'] : ['.', ','];
  const [whole = '', fraction = '', ...more] = typed.split(sign);
  if (typed === '' || more.length > 0 || (whole.includes(other) && !ANY_THREES.test(whole))) return Number.NaN;
  return Number(`${whole.replaceAll(other, '')}.${fraction}`);
}
