/** What this device wrote of Core's deliveries. The records only point at files: every use looks at the bytes again. */
import { createHash } from 'node:crypto';
import { isAbsolute } from 'node:path';
import {
  LIBRARY_CATEGORY_DIR_SET,
  libraryFileName,
  REVEAL_EVIDENCE_LABEL,
} from '../../core-contracts/artifacts/library.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { digest, like } from '../../shared/reading/values.ts';
import { readRegular } from '../shared/files/readRegular.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { nativePackageRelativePath } from './artifactNames.ts';
import { missingCopy, requireUnchanged, type SavedCopy } from './savedCopy.ts';

export const PENDING_GRANTS_KEY = 'artifactPendingGrants';
export const PERSISTED_KEY = 'artifactPersistedCopies';
export const SAVED_COPIES_KEY = 'artifactSavedCopies';
const DAY_MS = 86_400_000;
export const PERSISTED_TTL_MS = 180 * DAY_MS;
export const SAVED_COPY_TTL_MS = 30 * DAY_MS;
const MAX_PERSISTED = 500;

export interface PendingGrantFacts {
  fileName: string;
  contentDigest: string;
  byteLength: number;
  expiresAt: string;
  /** Where its bytes are, below Core's address. They are given only to who is signed in. */
  deliveryUrl?: string;
  packageId?: string;
  relativePath?: string;
  artifactId?: string;
  artifactVersionId?: string;
  destination?: { categoryDir: string; fileName: string };
  openAfter?: true;
  selfContained?: true;
}

export interface PersistedCopy extends SavedCopy {
  categoryDir: string;
  fileName: string;
  selfContained: boolean;
  /** Of the account under which it landed. */
  contextKey: string | null;
}

export interface LandedCopiesOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  showItemInFolder(path: string): void;
  contextKey(): string | null;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

const packageId = like(/^[0-9a-f]{24}$/);
const versionId = like(/^[A-Za-z0-9_.:-]{1,512}$/);

export function destinationOf(value: unknown): PendingGrantFacts['destination'] {
  const fileName = isRecord(value) ? libraryFileName(own(value, 'fileName')) : null;
  const categoryDir = isRecord(value) ? own(value, 'categoryDir') : null;
  return fileName !== null && LIBRARY_CATEGORY_DIR_SET.has(categoryDir)
    ? { categoryDir: categoryDir as string, fileName }
    : undefined;
}

function savedCopyOf(value: unknown): SavedCopy | null {
  const path = isRecord(value) ? own(value, 'path') : null;
  const known = isRecord(value) ? digest(own(value, 'digest')) : undefined;
  return typeof path === 'string' && isAbsolute(path) && known !== undefined ? { path, digest: known } : null;
}

export function createLandedCopies({
  store,
  showItemInFolder,
  contextKey,
  log,
  clock = systemClock,
}: LandedCopiesOptions) {
  const mapAt = (key: string): JsonRecord => {
    const stored = store.get(key);
    return isRecord(stored) ? stored : {};
  };
  const isYounger = (ttlMs: number) => (value: unknown) => {
    const savedAt = isRecord(value) ? own(value, 'savedAt') : 0;
    return clock.now() - (typeof savedAt === 'number' ? savedAt : 0) < ttlMs;
  };
  /** In one step, so that two landings cannot lose each other's records. */
  const keep = (
    key: string,
    id: string,
    record: object,
    stays: (value: unknown) => boolean,
    max = Number.POSITIVE_INFINITY,
  ) => {
    const held = Object.entries(mapAt(key)).filter(([, value]) => stays(value));
    const others = held.filter(([name]) => name !== id);
    const dropped = new Set(others.slice(0, Math.max(0, others.length - (max - 1))).map(([name]) => name));
    store.set(key, { ...Object.fromEntries(held.filter(([name]) => !dropped.has(name))), [id]: record });
  };

  const persistedRecord = (artifactVersionId: string): PersistedCopy | null => {
    const stored = own(mapAt(PERSISTED_KEY), artifactVersionId);
    const copy = savedCopyOf(stored);
    const place = destinationOf(stored);
    if (!isRecord(stored) || !copy || !place) return null;
    return {
      ...copy,
      ...place,
      selfContained: own(stored, 'selfContained') === true,
      contextKey: digest(own(stored, 'contextKey')) ?? null,
    };
  };
  const savedCopy = (taskId: string): SavedCopy | null => savedCopyOf(own(mapAt(SAVED_COPIES_KEY), taskId));

  const lives = (value: unknown) => isRecord(value) && Date.parse(String(own(value, 'expiresAt'))) > clock.now();

  return {
    /** In one step, with all of a package. */
    rememberGrants(grants: ReadonlyMap<string, PendingGrantFacts>): void {
      const held = Object.entries(mapAt(PENDING_GRANTS_KEY)).filter(([, value]) => lives(value));
      store.set(PENDING_GRANTS_KEY, { ...Object.fromEntries(held), ...Object.fromEntries(grants) });
    },
    /** Core no longer accepts this device: none of its grants will be used. */
    forgetGrants: (): void => store.set(PENDING_GRANTS_KEY, {}),
    pendingGrant(grantId: string): PendingGrantFacts | null {
      const stored = own(mapAt(PENDING_GRANTS_KEY), grantId);
      if (!isRecord(stored)) return null;
      const ofPackage = packageId(own(stored, 'packageId'));
      const relativePath = nativePackageRelativePath(own(stored, 'relativePath'));
      const artifactId = versionId(own(stored, 'artifactId'));
      const artifactVersionId = versionId(own(stored, 'artifactVersionId'));
      const destination = destinationOf(own(stored, 'destination'));
      const deliveryUrl = own(stored, 'deliveryUrl');
      return {
        fileName: String(own(stored, 'fileName') ?? ''),
        contentDigest: String(own(stored, 'contentDigest') ?? ''),
        byteLength: Number(own(stored, 'byteLength')),
        expiresAt: String(own(stored, 'expiresAt') ?? ''),
        ...(typeof deliveryUrl === 'string' && { deliveryUrl }),
        ...(ofPackage !== undefined && relativePath !== null && { packageId: ofPackage, relativePath }),
        ...(artifactId !== undefined && { artifactId }),
        ...(artifactVersionId !== undefined && { artifactVersionId }),
        ...(destination && { destination }),
        ...(own(stored, 'openAfter') === true && { openAfter: true }),
        ...(own(stored, 'selfContained') === true && { selfContained: true }),
      };
    },

    rememberPersisted(artifactVersionId: string, copy: PersistedCopy): void {
      const record = { ...copy, savedAt: clock.now() };
      keep(PERSISTED_KEY, artifactVersionId, record, isYounger(PERSISTED_TTL_MS), MAX_PERSISTED);
    },
    persistedRecord,
    rememberSavedCopy(taskId: string, copy: SavedCopy): void {
      keep(SAVED_COPIES_KEY, taskId, { ...copy, savedAt: clock.now() }, isYounger(SAVED_COPY_TTL_MS));
    },
    savedCopy,

    /** Shows a copy in its folder for a task of Core, with the proof of what was shown. */
    async reveal(taskId: string, revealTaskId: string) {
      const copy = savedCopy(revealTaskId);
      if (!copy) throw missingCopy();
      await requireUnchanged(copy);
      showItemInFolder(copy.path);
      const { digest: outputDigest } = copy;
      const evidence = [REVEAL_EVIDENCE_LABEL, taskId, revealTaskId, outputDigest].join(':');
      return {
        outcomeCode: 'artifact_native_revealed',
        outputDigest,
        outputByteLength: 0,
        destinationEvidenceDigest: createHash('sha256').update(evidence).digest('hex'),
      };
    },

    /** The bytes of a landed page, for the preview on this computer; null unless they are just what this account saved. */
    async persistedDeliverableBytes(artifactVersionId: string, max: number): Promise<Uint8Array | null> {
      const copy = persistedRecord(artifactVersionId);
      const key = contextKey();
      if (!copy?.selfContained || key === null || copy.contextKey !== key || !/\.html?$/i.test(copy.fileName))
        return null;
      const file = await readRegular(copy.path, max);
      if (file.state !== 'found' || file.bytes.length === 0) return null;
      if (createHash('sha256').update(file.bytes).digest('hex') === copy.digest) return file.bytes;
      log.warn('A landed deliverable changed since it was saved; the local preview is not used.');
      return null;
    },
  };
}
