/** Makes what a release host serves: signed updates of the pages, and signed descriptions of whole releases. */
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { globSync, readFileSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { constants, zstdCompressSync } from 'node:zlib';
import { digest, hotTreeDigest } from '../main/updates/hotArchive.ts';
import type { HotManifest } from '../main/updates/hotManifest.ts';
import { safeHotPath } from '../main/updates/pageFiles.ts';
import { SHELL_CONTRACT_BASELINE } from '../main/updates/updateTrust.ts';
import type { ReleaseFiles } from '../stand-ins/releases/releaseServer.ts';

const BLOCK = 512;

export interface ReleaseKey {
  /** As the application gets it. */
  publicKey: string;
  privateKey: KeyObject;
}

export function makeReleaseKey(): ReleaseKey {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  return { publicKey: String(publicKey.export({ type: 'spki', format: 'pem' })), privateKey };
}

/** The built pages of a folder, without what no update may hold. */
export function readPages(folder: string): Map<string, Buffer<ArrayBuffer>> {
  const names = globSync('**/*', { cwd: folder }).filter(name => statSync(join(folder, name)).isFile());
  const pages = names.map(name => [name.split(sep).join('/'), readFileSync(join(folder, name))] as const);
  return new Map(pages.filter(([name]) => safeHotPath(name)));
}

/** A regular file of a ustar archive, or with another type what no update may hold. */
export function tarEntry(name: string, content: Uint8Array, type = '0'): Buffer {
  const header = Buffer.alloc(BLOCK);
  const cut = name.length > 100 ? name.lastIndexOf('/', 154) : -1;
  header.write(name.slice(cut + 1), 0, 100);
  header.write('0000644\0', 100);
  header.write(`${content.length.toString(8).padStart(11, '0')}\0`, 124);
  header.write(`        ${type}`, 148);
  header.write('ustar\x0000', 257);
  header.write(name.slice(0, Math.max(0, cut)), 345, 155);
  const sum = header.reduce((all, byte) => all + byte, 0);
  header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
  return Buffer.concat([header, content, Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK)]);
}

export const tarOf = (entries: readonly Uint8Array[]): Buffer => Buffer.concat([...entries, Buffer.alloc(2 * BLOCK)]);

export interface PageUpdate {
  id: string;
  manifest: HotManifest;
  archive: Buffer;
  signature: Buffer;
  raw: Buffer;
  /** What the host serves. */
  files: ReleaseFiles;
}

export interface PageUpdateOptions extends Partial<HotManifest> {
  key: ReleaseKey;
  /** Instead of one that holds the pages. */
  tar?: Buffer;
  level?: number;
}

/** Whatever is given of the manifest stands in it as given, so that bad ones can be made. */
export async function signedPages(
  pages: ReadonlyMap<string, Buffer<ArrayBuffer>>,
  { key, tar, level = 3, ...given }: PageUpdateOptions,
): Promise<PageUpdate> {
  const whole = tar ?? tarOf([...pages].map(([name, content]) => tarEntry(name, content)));
  const archive = zstdCompressSync(whole, { params: { [constants.ZSTD_c_compressionLevel]: level } });
  const sha256 = digest(archive);
  const manifest: HotManifest = {
    schema: 1,
    sha256,
    bundle_id: sha256,
    treeDigest: await hotTreeDigest(pages),
    commit: '0'.repeat(40),
    version: 1,
    size: archive.length,
    createdAt: new Date().toISOString(),
    minShell: '0.0.1',
    maxShell: '99.0.0',
    contract: { min: SHELL_CONTRACT_BASELINE, max: 'c2.999.0' },
    minCore: '0.1.0',
    ...given,
  };
  const raw = Buffer.from(JSON.stringify(manifest));
  const signature = sign(null, raw, key.privateKey);
  const files = {
    '/hot/stable/manifest.json': raw,
    [`/hot/manifests/${digest(raw)}.sig`]: signature,
    [`/hot/bundles/${manifest.bundle_id}.tar.zst`]: archive,
  };
  return { id: manifest.bundle_id, manifest, archive, signature, raw, files };
}

/** A whole release, for the updater that stands in where the application isn't packaged. */
export function signedRelease(version: string, content: Uint8Array, key: ReleaseKey) {
  const path = `VeskBrell-${version}.bin`;
  const sha512 = createHash('sha512').update(content).digest('base64');
  const file = `  - url: ${path}\n    sha512: ${sha512}\n    size: ${content.length}`;
  const text = `version: ${version}\nfiles:\n${file}\npath: ${path}\nsha512: ${sha512}\nreleaseDate: '${new Date().toISOString()}'\n`;
  const raw = Buffer.from(text);
  const signature = sign(null, raw, key.privateKey);
  const described = ['latest.yml', 'latest-mac.yml', 'latest-linux.yml'].flatMap(name => [
    [`/desktop/stable/${name}`, raw],
    [`/desktop/stable/${name}.sig`, signature],
  ]);
  return {
    description: Object.fromEntries(described) as ReleaseFiles,
    application: { [`/desktop/stable/${path}`]: content } as ReleaseFiles,
  };
}
