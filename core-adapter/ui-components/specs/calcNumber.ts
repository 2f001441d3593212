/** The numbers of calculators, and how they are written: the same on every device and in every language. */

const DIGITS = 15;

/** Without the noise of binary fractions; null for what is no number any more. */
export function exactNumber(value: number): number | null {
  // The largest numbers are rounded up beyond all that there are. Adding zero makes a negative zero a plain one.
  const exact = Number(value.toPrecision(DIGITS)) + 0;
  return Number.isFinite(exact) ? exact : null;
}

/** Halves go up: 2.5 to 3, and -2.5 to -2. */
const rounded = (value: number): number => Math.round(value);

const NO_VALUE = '—';
const unsigned = (text: string): string => (/^-0(?:\.0*)?$/.test(text) ? text.slice(1) : text);

/** From here on a number has no fraction left, and multiplied it might be none any more. */
const WHOLE = 1e15;

function fixed(value: number, digits: number): string {
  const scale = 10 ** digits;
  return unsigned((Math.abs(value) < WHOLE ? rounded(value * scale) / scale : value).toFixed(digits));
}
const withoutTrailingZeros = (text: string): string => unsigned(text.replace(/(\.\d*?)0+$/, '$1').replace(/\.$/, ''));

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];
function byteText(value: number): string {
  let size = Math.abs(value);
  let unit = 0;
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit++;
  }
  const amount = unit === 0 ? String(rounded(size)) : size.toFixed(1);
  return `${value < 0 && Number(amount) !== 0 ? '-' : ''}${amount} ${UNITS[unit]}`;
}

export function formatUiNumberV1(value: number | null, format?: string | null): string {
  if (value === null || !Number.isFinite(value)) return NO_VALUE;
  if (format === 'percent') return `${withoutTrailingZeros(fixed(value * 100, 2))}%`;
  if (format === 'bytes') return byteText(value);
  const [, digits] = /^fixed:([0-6])$/.exec(format ?? '') ?? [];
  if (digits) return fixed(value, Number(digits));
  const [, currency] = /^currency:([A-Z]{3})$/.exec(format ?? '') ?? [];
  if (currency) return `${fixed(value, 2)} ${currency}`;
  return withoutTrailingZeros(fixed(value, 6));
}
