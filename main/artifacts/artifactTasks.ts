/** Carries out what Core hands this device as `artifact.native.…`: each saves, opens or shows one file. */
import { createHash } from 'node:crypto';
import { ARTIFACT_DELIVERY_URL } from '../../core-contracts/artifacts/deliveryGrant.ts';
import { NATIVE_EVIDENCE_LABEL } from '../../core-contracts/artifacts/library.ts';
import { boundedPieces } from '../../shared/boundedBody.ts';
import { type Clock, pause, systemClock } from '../../shared/clock.ts';
import { type JsonRecord, own } from '../../shared/reading/read.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import type { CoreRequest } from '../device-node/coreRequest.ts';
import type { DeviceTaskContext, DeviceTaskHandler, DeviceWork } from '../device-node/deviceTaskRun.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { type ArtifactCommands, cancelledHere, revealKey } from './artifactCommands.ts';
import { type createArtifactLibrary, writeIntoLibrary } from './artifactLibrary.ts';
import { libraryCategoryDirForContentType, safeArtifactFileName } from './artifactNames.ts';
import type { ArtifactPackages } from './artifactPackages.ts';
import type { createLandedCopies, PendingGrantFacts } from './landedCopies.ts';
import type { DeliveredFile } from './landing.ts';
import { type SaveDestinations, writeChosenFile } from './saveDestinations.ts';
import type { SavedResults } from './savedResults.ts';
import type { TaskRecords } from './taskRecords.ts';

const PIECE_TIMEOUT_MS = 30_000;
const ATTEMPTS = 4;

export interface ArtifactTasksOptions {
  request: CoreRequest;
  library: ReturnType<typeof createArtifactLibrary>;
  landed: ReturnType<typeof createLandedCopies>;
  results: SavedResults;
  records: TaskRecords;
  commands: ArtifactCommands;
  packages: ArtifactPackages;
  /** The system's box, for a file that has no place yet. */
  ask: SaveDestinations['ask'];
  openPath(path: string): Promise<string>;
  contextKey(): string | null;
  clock?: Clock;
}

/** A task with what belongs to it. */
interface Job {
  taskId: string;
  grant: PendingGrantFacts;
  /** Asks for the bytes only once there is a place for them: a grant does not live long. */
  fetch(): Promise<DeliveredFile & { contentType: string }>;
  destination: ReturnType<ArtifactCommands['taskBegins']>['destination'];
}
interface Written {
  path: string;
  kind: SavedResult['kind'];
  /** Of what lies there; null for a folder. */
  digest: string | null;
  isPart?: true;
}

export function createArtifactTasks(options: ArtifactTasksOptions): DeviceTaskHandler[] {
  const {
    request,
    library,
    landed,
    results,
    records,
    commands,
    packages,
    ask,
    openPath,
    contextKey,
    clock = systemClock,
  } = options;
  const once = createJoinedWork<string, JsonRecord>();

  /** The granted bytes. A connection that breaks is taken up again where it broke: their digest is compared at the end. */
  async function granted(grantId: string, { deliveryUrl = '', byteLength }: PendingGrantFacts) {
    if (ARTIFACT_DELIVERY_URL.exec(deliveryUrl)?.[1] !== grantId) {
      throw new NativeArtifactError('native_artifact_grant_invalid', 'The delivery address is not that of the grant.');
    }
    let tries = 0;
    /** Waits a moment after a connection that broke, and gives up after some. */
    async function mayTryAgain(error: unknown) {
      const isBroken = error instanceof NativeArtifactError && error.code === 'core_unreachable';
      if (!isBroken || ++tries === ATTEMPTS) throw error;
      await pause(clock, tries * 1_000);
    }
    async function ask(): Promise<Response> {
      for (;;) {
        try {
          return (await request('GET', deliveryUrl, { raw: true, timeoutMs: PIECE_TIMEOUT_MS })).response;
        } catch (error) {
          await mayTryAgain(error);
        }
      }
    }
    const first = await ask();
    async function* bytes() {
      let given = 0;
      for (let response = first; ; response = await ask()) {
        let at = 0;
        try {
          for await (const piece of boundedPieces(response, { max: byteLength })) {
            const fresh = piece.subarray(Math.min(piece.length, Math.max(0, given - at)));
            at += piece.length;
            given += fresh.length;
            if (fresh.length > 0) yield fresh;
          }
          return;
        } catch (error) {
          await mayTryAgain(error);
        }
      }
    }
    return { bytes: bytes(), contentType: first.headers.get('content-type') ?? '' };
  }

  async function intoLibrary({ taskId, grant, fetch }: Job): Promise<Written> {
    const root = await library.ensureLibraryRoot();
    const fileName = grant.destination?.fileName ?? safeArtifactFileName(grant.fileName);
    const file = await fetch();
    library.requireRoot();
    const categoryDir = grant.destination?.categoryDir ?? libraryCategoryDirForContentType(file.contentType);
    const { path, fileName: landedAs } = await writeIntoLibrary(root, { ...file, categoryDir, fileName });
    const digest = grant.contentDigest;
    if (grant.artifactVersionId) {
      const copy = { path, digest, categoryDir, fileName: landedAs, selfContained: grant.selfContained === true };
      landed.rememberPersisted(grant.artifactVersionId, { ...copy, contextKey: contextKey() });
    }
    landed.rememberSavedCopy(taskId, { path, digest });
    return { path, kind: 'library', digest };
  }

  async function whereChosen({ taskId, grant, fetch, destination }: Job): Promise<Written> {
    // The person has chosen already, when only this process ended in between.
    const place = destination ?? records.begunAt(taskId) ?? (await ask(safeArtifactFileName(grant.fileName)));
    if (!place) throw new NativeArtifactError('native_artifact_save_cancelled', 'The save dialog was cancelled.');
    records.begin(taskId, place);
    const { path } = await writeChosenFile(place, await fetch());
    landed.rememberSavedCopy(taskId, { path, digest: grant.contentDigest });
    return { path, kind: 'file', digest: grant.contentDigest };
  }

  /** Null while there is nothing new to show of the package. */
  async function intoPackage({ grant, fetch }: Job): Promise<Written | null> {
    const found = packages.get(grant.packageId ?? '');
    if (!found) {
      throw new NativeArtifactError('native_artifact_package_unknown', 'This download is not under way any more.');
    }
    await packages.packageDestination(found, grant.relativePath!);
    const whole = await packages.writePackageFile(found, grant.relativePath!, await fetch());
    return whole && { ...whole, kind: found.format };
  }

  async function save(opens: boolean, isForLibrary: boolean, { lease, args }: DeviceWork, context: DeviceTaskContext) {
    const { taskId, leaseId } = lease;
    const ended = records.ended(taskId);
    if (ended) return ended;
    const grantId = String(own(args, 'grantId') ?? '');
    const grant = landed.pendingGrant(grantId);
    if (!grant) {
      throw new NativeArtifactError('native_artifact_grant_unknown', 'This device has not asked for this file.');
    }
    const proof = {
      outcomeCode: opens ? 'artifact_native_opened' : 'artifact_native_saved',
      outputDigest: grant.contentDigest,
      outputByteLength: grant.byteLength,
      destinationEvidenceDigest: sha256([NATIVE_EVIDENCE_LABEL, taskId, grantId, grant.contentDigest].join(':')),
    };
    if (commands.hasArrived(grantId)) return proof;
    const { destination } = commands.taskBegins(grantId, taskId);
    const isOfPackage = grant.packageId !== undefined;
    // A package is in memory only, and knows its own files.
    if (!isOfPackage && ended === undefined) records.begin(taskId);
    let written: Written | null = null;
    try {
      const landing = {
        contentDigest: grant.contentDigest,
        leaseId,
        isRepeated: ended === null,
        beforeLanding() {
          context.checkpoint();
          if (commands.isCancelled(grantId)) throw cancelledHere();
        },
      };
      const fetch = async () => ({ ...landing, ...(await granted(grantId, grant)) });
      const job: Job = { taskId, grant, fetch, destination };
      written = await (isOfPackage ? intoPackage(job) : isForLibrary ? intoLibrary(job) : whereChosen(job));
      const { artifactId, artifactVersionId } = grant;
      const saved =
        written && artifactId && artifactVersionId
          ? results.add(grant.packageId ?? taskId, { artifactId, artifactVersionId, ...written })
          : null;
      const evidence = {
        ...proof,
        ...(isForLibrary && written && { displayPath: library.displayPathOf(written.path) }),
      };
      if (opens && written) await open(written.path, grantId, saved);
      if (!isOfPackage) records.end(taskId, evidence);
      commands.taskEnded(grantId, { saved });
      return evidence;
    } catch (error) {
      // What lies there already is found again, should Core not hear that it could not be opened.
      if (!isOfPackage && !written) records.forget(taskId);
      commands.taskEnded(grantId, { error });
      throw error;
    }
  }

  /** The file is saved by then, also when the system has nothing to open it with. */
  async function open(path: string, grantId: string, saved: SavedResult | null) {
    const refusal = await openPath(path);
    if (refusal === '') return;
    commands.noteSaved(grantId, saved);
    throw new NativeArtifactError('native_artifact_open_failed', refusal);
  }

  async function reveal({ lease, args }: DeviceWork): Promise<JsonRecord> {
    const savedByTaskId = String(own(args, 'taskId') ?? '');
    const key = revealKey(savedByTaskId);
    commands.taskBegins(key, lease.taskId);
    try {
      const evidence = await landed.reveal(lease.taskId, savedByTaskId);
      commands.taskEnded(key, {});
      return evidence;
    } catch (error) {
      commands.taskEnded(key, { error });
      throw error;
    }
  }

  const handler = (action: string, execute: DeviceTaskHandler['execute']): DeviceTaskHandler => ({
    capability: `artifact.native.${action}`,
    available: () => true,
    // A lease that ran out while the computer slept brings the same task again, beside the one that still runs.
    execute: (work, context) => once(work.lease.taskId, () => execute(work, context)),
  });
  return [
    handler('persist', (work, context) => save(false, true, work, context)),
    handler('open', (work, context) => save(true, true, work, context)),
    handler('save_as', (work, context) => save(false, false, work, context)),
    handler('export', (work, context) => save(false, false, work, context)),
    handler('reveal', reveal),
  ];
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
