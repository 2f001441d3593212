/** Electron's hexadecimal colours are `#AARRGGBB`, or shorter without the opacity. */
export function colorOf(text: string): { r: number; g: number; b: number; a: number } {
  const long = /^#[0-9a-f]{3,4}$/i.test(text) ? text.replace(/[0-9a-f]/gi, '$&$&') : text;
  const digits = /^#(?:[0-9a-f]{2})?[0-9a-f]{6}$/i.test(long) ? long.slice(1).padStart(8, 'f') : 'ffffffff';
  const [a = 255, r = 255, g = 255, b = 255] = digits.match(/../g)!.map(pair => Number.parseInt(pair, 16));
  return { r, g, b, a: a / 255 };
}
