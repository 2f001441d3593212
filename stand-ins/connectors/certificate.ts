/** A certificate for names that lead to this computer, made anew for each start: nobody else trusts it, and no key is kept. */
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';

const piece = (tag: number, ...parts: Uint8Array[]) => {
  const body = Buffer.concat(parts);
  const { length } = body;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
};
const sequence = (...parts: Uint8Array[]) => piece(0x30, ...parts);
const bytes = (hex: string) => Buffer.from(hex, 'hex');
const text = (tag: number, value: string) => piece(tag, Buffer.from(value));
const time = (at: number) =>
  text(
    0x17,
    `${new Date(at)
      .toISOString()
      .replace(/[-:T]|\.\d+/g, '')
      .slice(2)}`,
  );

const ECDSA_SHA256 = sequence(bytes('06082a8648ce3d040302'));
const COMMON_NAME = bytes('0603550403');
const ALTERNATIVE_NAMES = bytes('0603551d11');
const BASIC_CONSTRAINTS = bytes('0603551d13');
const TRUE = bytes('0101ff');
const DAY_MS = 24 * 3_600_000;

export interface Certificate {
  key: string;
  cert: string;
}

export function makeCertificate(hosts: readonly string[]): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = sequence(piece(0x31, sequence(COMMON_NAME, text(0x0c, hosts[0] ?? 'local'))));
  const extensions = sequence(
    sequence(ALTERNATIVE_NAMES, piece(0x04, sequence(...hosts.map(host => text(0x82, host))))),
    sequence(BASIC_CONSTRAINTS, TRUE, piece(0x04, sequence(TRUE))),
  );
  const facts = sequence(
    piece(0xa0, bytes('020102')),
    piece(0x02, Buffer.from([1]), randomBytes(8)),
    ECDSA_SHA256,
    name,
    sequence(time(Date.now() - DAY_MS), time(Date.now() + 30 * DAY_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    piece(0xa3, extensions),
  );
  const signature = piece(0x03, Buffer.from([0]), sign('sha256', facts, privateKey));
  const encoded = sequence(facts, ECDSA_SHA256, signature).toString('base64').replace(/.{64}/g, '$&\n');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${encoded.trimEnd()}\n-----END CERTIFICATE-----\n`,
  };
}
