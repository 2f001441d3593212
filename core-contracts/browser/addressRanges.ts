/** What the network behind an address is to a browser: told from the text of the address alone. */

export type HostCategory = 'public' | 'lan' | 'loopback' | 'metadata' | 'reserved';

type Ranges = readonly (readonly [from: string, bits: number, category: HostCategory])[];

const V4_RANGES: Ranges = [
  ['0.0.0.0', 32, 'loopback'],
  ['0.0.0.0', 8, 'reserved'],
  ['10.0.0.0', 8, 'lan'],
  ['100.100.100.200', 32, 'metadata'],
  ['100.64.0.0', 10, 'lan'],
  ['127.0.0.0', 8, 'loopback'],
  ['168.63.129.16', 32, 'metadata'],
  ['169.254.169.254', 32, 'metadata'],
  ['169.254.170.2', 32, 'metadata'],
  ['169.254.0.0', 16, 'lan'],
  ['172.16.0.0', 12, 'lan'],
  ['192.0.0.192', 32, 'metadata'],
  ['192.0.0.0', 24, 'reserved'],
  ['192.0.2.0', 24, 'reserved'],
  ['192.31.196.0', 24, 'reserved'],
  ['192.52.193.0', 24, 'reserved'],
  ['192.88.99.0', 24, 'reserved'],
  ['192.168.0.0', 16, 'lan'],
  ['192.175.48.0', 24, 'reserved'],
  ['198.18.0.0', 15, 'reserved'],
  ['198.51.100.0', 24, 'reserved'],
  ['203.0.113.0', 24, 'reserved'],
  ['224.0.0.0', 3, 'reserved'],
]; // assumed: the ranges of the registry of special-purpose addresses

const V4 = /^(0|[1-9]\d{0,2})\.(0|[1-9]\d{0,2})\.(0|[1-9]\d{0,2})\.(0|[1-9]\d{0,2})$/;

/** Four decimal numbers, as the address parser writes them, as one number without a sign. */
export function ipv4Number(text: string): number | null {
  const parts = V4.exec(text)?.slice(1).map(Number);
  if (!parts || parts.some(part => part > 255)) return null;
  return parts.reduce((sum, part) => sum * 256 + part, 0);
}

const v4Rules = V4_RANGES.map(([from, bits, category]) => {
  const size = 2 ** (32 - bits);
  const start = ipv4Number(from)!;
  return { start, end: start + size, category };
});

export const classifyV4 = (address: number): HostCategory =>
  v4Rules.find(({ start, end }) => address >= start && address < end)?.category ?? 'public';

/** The eight words of an address with colons; null when it is none. */
export function ipv6Words(text: string): number[] | null {
  const [address = '', zone, ...more] = text.split('%');
  if (zone !== undefined && (more.length > 0 || !/^[A-Za-z0-9.:-]+$/.test(zone))) return null;
  if (!address.includes(':') || !/^[0-9a-f:.]+$/i.test(address)) return null;
  let rest = address;
  let tail: number[] = [];
  if (address.includes('.')) {
    const last = address.lastIndexOf(':');
    const v4 = ipv4Number(address.slice(last + 1));
    if (v4 === null) return null;
    tail = [Math.floor(v4 / 65_536), v4 % 65_536];
    rest = address.slice(0, last + 1);
    if (!rest.endsWith('::')) rest = rest.slice(0, -1);
  }
  const sides = rest.split('::');
  if (sides.length > 2) return null;
  const groups = sides.map(side => (side === '' ? [] : side.split(':')));
  if (groups.flat().some(group => !/^[0-9a-f]{1,4}$/i.test(group))) return null;
  const [before = [], after = []] = groups.map(side => side.map(group => Number.parseInt(group, 16)));
  const missing = 8 - before.length - after.length - tail.length;
  if (sides.length === 1 ? missing !== 0 : missing < 1) return null;
  return [...before, ...Array<number>(missing).fill(0), ...after, ...tail];
}

const EC2_METADATA = [0xfd00, 0xec2, 0, 0, 0, 0, 0, 0x254];

export function classifyV6(words: readonly number[]): HostCategory {
  const [a = 0, b = 0, c = 0, d = 0, , f = 0, g = 0, h = 0] = words;
  const zeros = (count: number) => words.slice(0, count).every(word => word === 0);
  const v4 = (high: number, low: number) => classifyV4(high * 65_536 + low);
  if (zeros(7) && h <= 1) return 'loopback';
  if (zeros(5) && f === 0xffff) return v4(g, h);
  if (zeros(6)) return 'reserved';
  if (a === 0x64 && b === 0xff9b) return 'reserved';
  if (a === 0x100 && b === 0 && c === 0 && d === 0) return 'reserved';
  if (words.every((word, at) => word === EC2_METADATA[at])) return 'metadata';
  if ((a & 0xfe00) === 0xfc00) return 'lan';
  if ((a & 0xffc0) === 0xfe80 || (a & 0xffc0) === 0xfec0) return 'lan';
  if ((a & 0xff00) === 0xff00) return 'reserved';
  if (a === 0x2001 && (b === 0xdb8 || b === 0)) return 'reserved';
  if (a === 0x2002) return v4(b, c) === 'public' ? 'public' : 'reserved';
  return 'public';
}

/** The category of an address literal, with or without brackets; null for a name. */
export function classifyAddress(host: string): HostCategory | null {
  const v4 = ipv4Number(host);
  if (v4 !== null) return classifyV4(v4);
  const words = ipv6Words(host.replace(/^\[/, '').replace(/\]$/, ''));
  return words && classifyV6(words);
}

export const isForbiddenAddress = (host: string): boolean => (classifyAddress(host) ?? 'public') !== 'public';
