/** All files of a version at once: in a folder that is made for them, or as one ZIP file. Each comes as a task of its own. */
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { numberedNames } from '../shared/files/fileNames.ts';
import { type HeldFolder, holdFolder } from '../shared/files/heldFolder.ts';
import { nativePackageRelativePath } from './artifactNames.ts';
import { type DeliveredFile, landFile, writeFailed } from './landing.ts';
import { type ChosenFile, type SaveDestinations, writeChosenFile } from './saveDestinations.ts';
import { type ZipEntry, zipPieces } from './zipWriter.ts';

export const PACKAGE_MAX_BYTES = 256 * 1024 * 1024;
const FOLDER_NAMES = 50;

type Place = { zip: ChosenFile } | { folder: HeldFolder };

export interface NativeArtifactPackage {
  packageId: string;
  format: 'folder' | 'zip';
  /** A single safe file name. */
  title: string;
  total: number;
  /** Asked for by the first file. */
  destination: Promise<Place> | null;
  /** What has arrived, by path and digest: a file that comes twice counts once. */
  arrived: Set<string>;
  zipEntries: ZipEntry[];
  zipBytes: number;
  /** Why no further file is taken. */
  ended: NativeArtifactError | null;
}

export interface ArtifactPackagesOptions {
  ask: SaveDestinations['ask'];
  /** The folder, or null when the person closed the box. */
  pickFolder(options: { title: string; defaultPath: string }): Promise<string | null>;
  downloadsDir: string;
  maxBytes?: number;
}

export interface PackageWritten {
  path: string;
  digest: string | null;
  /** Other files of it are still to come. */
  isPart?: true;
}

export const packageTooLarge = () =>
  new NativeArtifactError('native_artifact_package_too_large', 'The artifact is too large to download at once.');
const invalidPath = () =>
  new NativeArtifactError('native_artifact_request_invalid', 'The package file path is invalid.');
const cancelled = (box: string) =>
  new NativeArtifactError('native_artifact_save_cancelled', `The ${box} dialog was cancelled.`);

export function createArtifactPackages(options: ArtifactPackagesOptions) {
  const { ask, pickFolder, downloadsDir, maxBytes = PACKAGE_MAX_BYTES } = options;
  const packages = new Map<string, NativeArtifactPackage>();

  async function askForZip({ title }: NativeArtifactPackage): Promise<Place> {
    const chosen = await ask(`${title}.zip`, 'Save all files as a zip');
    if (!chosen) throw cancelled('save');
    // The person was asked about the name that they wrote: what stands under the longer one is not theirs to lose.
    return { zip: chosen.path.endsWith('.zip') ? chosen : { ...chosen, path: `${chosen.path}.zip`, replaces: null } };
  }

  async function askForFolder({ title }: NativeArtifactPackage): Promise<Place> {
    const parent = await pickFolder({ title: 'Choose where to save all files', defaultPath: downloadsDir });
    if (!parent) throw cancelled('folder');
    try {
      for (const name of numberedNames(title, { last: FOLDER_NAMES })) {
        const path = join(resolve(parent), name);
        const isNew = await fs.mkdir(path, 0o755).then(
          () => true,
          (error: NodeJS.ErrnoException) => {
            if (error.code === 'EEXIST') return false;
            throw error;
          },
        );
        if (isNew) return { folder: await holdFolder(resolve(parent), [name]) };
      }
    } catch (error) {
      throw writeFailed('The download folder could not be created.', error);
    }
    throw writeFailed('The download folder could not be created.');
  }

  /** The person is asked once, however many files come at that moment. */
  async function packageDestination(of: NativeArtifactPackage, relativePath: string): Promise<string> {
    const path = nativePackageRelativePath(relativePath);
    if (path === null) throw invalidPath();
    if (of.ended) throw of.ended;
    of.destination ??= of.format === 'zip' ? askForZip(of) : askForFolder(of);
    try {
      const place = await of.destination;
      return 'zip' in place ? place.zip.path : join(await whereNow(place.folder), ...path.split('/'));
    } catch (error) {
      of.ended ??= error as NativeArtifactError;
      throw error;
    }
  }

  async function writeIntoFolder(folder: HeldFolder, path: string, file: DeliveredFile) {
    const names = path.split('/').map(name => [...numberedNames(name, { last: 1 })][0]!);
    const last = names.pop()!;
    try {
      const inner = await holdFolder(await whereNow(folder), names, { create: 0o755 });
      try {
        // Some disks hold names for the same that differ in the case of a letter: both files stay.
        if (await landFile(inner, () => numberedNames(last), file)) return;
      } finally {
        await inner.close();
      }
    } catch (error) {
      if (error instanceof NativeArtifactError) throw error;
      throw writeFailed('A file could not be written to the download folder.', error);
    }
    throw writeFailed('A file could not be written to the download folder.');
  }

  async function collect(of: NativeArtifactPackage, path: string, { bytes, contentDigest }: DeliveredFile) {
    const pieces: Uint8Array[] = [];
    const digest = createHash('sha256');
    for await (const piece of bytes instanceof Uint8Array ? [bytes] : bytes) {
      digest.update(piece);
      pieces.push(piece);
      of.zipBytes += piece.byteLength;
      if (of.zipBytes > maxBytes) throw packageTooLarge();
      if (of.ended) throw of.ended;
    }
    if (digest.digest('hex') !== contentDigest) {
      throw new NativeArtifactError('native_artifact_digest_mismatch', 'Written file failed integrity verification.');
    }
    const taken = new Set(of.zipEntries.map(({ name }) => name));
    const [folder, name] = [path.slice(0, path.lastIndexOf('/') + 1), basename(path)];
    const free = [...numberedNames(name, { last: of.total + 1 })].find(one => !taken.has(folder + one));
    of.zipEntries.push({ name: folder + free, bytes: pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces) });
  }

  async function writeZip(of: NativeArtifactPackage, place: ChosenFile, file: DeliveredFile): Promise<PackageWritten> {
    const pieces = await zipPieces(of.zipEntries);
    of.zipEntries = [];
    const digest = createHash('sha256');
    for (const piece of pieces) digest.update(piece);
    const contentDigest = digest.digest('hex');
    const bytes = (async function* () {
      yield* pieces;
    })();
    const { leaseId, beforeLanding } = file;
    try {
      const landed = await writeChosenFile(place, {
        bytes,
        contentDigest,
        leaseId,
        ...(beforeLanding && { beforeLanding }),
      });
      return { path: landed.path, digest: contentDigest };
    } catch (error) {
      if (!(error instanceof NativeArtifactError) || error.code !== 'native_artifact_write_failed') throw error;
      throw new NativeArtifactError(error.code, 'The zip file could not be written.', { detail: error.detail });
    }
  }

  /** Takes one file in. Answers where a ZIP lies with the last one, and where a folder does with the first one, too. */
  async function writePackageFile(
    of: NativeArtifactPackage,
    relativePath: string,
    file: DeliveredFile,
  ): Promise<PackageWritten | null> {
    const path = nativePackageRelativePath(relativePath);
    if (path === null) throw invalidPath();
    const place = await of.destination;
    if (of.ended) throw of.ended;
    if (!place) throw invalidPath();
    const key = `${file.contentDigest} ${path}`;
    if (of.arrived.has(key)) return null;
    try {
      if ('folder' in place) await writeIntoFolder(place.folder, path, file);
      else await collect(of, path, file);
      of.arrived.add(key);
      const isWhole = of.arrived.size >= of.total;
      if ('zip' in place) return isWhole ? await writeZip(of, place.zip, file) : null;
      if (!isWhole && of.arrived.size > 1) return null;
      return { path: await whereNow(place.folder), digest: null, ...(!isWhole && { isPart: true }) };
    } catch (error) {
      // A ZIP without one of its files is none.
      if ('zip' in place) end(of, error as NativeArtifactError);
      throw error;
    }
  }

  function end(of: NativeArtifactPackage, why: NativeArtifactError) {
    of.ended ??= why;
    of.zipEntries = [];
  }
  async function close({ destination }: NativeArtifactPackage) {
    const place = await destination?.catch(() => null);
    if (place && 'folder' in place) await place.folder.close().catch(() => {});
  }

  return {
    packageDestination,
    writePackageFile,
    get: (packageId: string) => packages.get(packageId) ?? null,
    add(of: Pick<NativeArtifactPackage, 'packageId' | 'format' | 'title' | 'total'>): NativeArtifactPackage {
      const made = { ...of, destination: null, arrived: new Set<string>(), zipEntries: [], zipBytes: 0, ended: null };
      packages.set(of.packageId, made);
      return made;
    },
    /** Its command has ended: no further file of it is taken. */
    forget(packageId: string, why: NativeArtifactError): void {
      const found = packages.get(packageId);
      packages.delete(packageId);
      if (!found) return;
      end(found, why);
      void close(found);
    },
  };
}
export type ArtifactPackages = ReturnType<typeof createArtifactPackages>;

/** The folder's present path: the person may have renamed it meanwhile. */
const whereNow = async (folder: HeldFolder): Promise<string> =>
  fs.realpath(dirname(await folder.at('x'))).catch(() => folder.path);
