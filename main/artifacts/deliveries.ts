/** What Core says of a version's deliveries, and its one-file form. */
import { createHash } from 'node:crypto';
import { LIBRARY_CATEGORY_DIR_SET, libraryFileName } from '../../core-contracts/artifacts/library.ts';
import { artifactGatewayRoutes } from '../../core-contracts/artifacts/routes.ts';
import { boundedBody } from '../../shared/boundedBody.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, type JsonRecord, own, readable, record, where } from '../../shared/reading/read.ts';
import { is, like, oneOf, text } from '../../shared/reading/values.ts';
import type { CoreRequest } from '../device-node/coreRequest.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';

const MAX_FACTS = 50;
const MAX_PATH = 1024;
const DELIVERABLE_TIMEOUT_MS = 30_000;
const NOT_SELF_CONTAINED = 'artifact_deliverable_not_self_contained';

export interface DeliveryFact {
  category: string;
  location: 'project_folder' | 'artifacts_library';
  via: string;
  path: string;
  selfContained: boolean;
  deliveredAt: string;
}

export interface LandingAnswer {
  /** As Core sent it; null when it asks for nothing. */
  instruction: JsonRecord | null;
  /** Why the version cannot be one file. */
  notSelfContainedReason: string | null;
}

export interface DeliveriesOptions {
  request: CoreRequest;
  deviceNodeId(): string;
  log: Pick<Log, 'warn'>;
}

type Version = { artifactId: string; artifactVersionId: string };

const delivered = record({
  type: is('artifact.delivered'),
  artifactVersionId: text(512),
  path: text(undefined, 0),
  location: oneOf(['project_folder', 'artifacts_library']),
  category: text(undefined, 0),
});
const reasonCode = like(/^[a-z0-9_.:-]{1,120}$/);
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const isStatus = (error: unknown, status: number) => error instanceof NativeArtifactError && error.status === status;

export function createDeliveries({ request, deviceNodeId, log }: DeliveriesOptions) {
  const isForThisLibrary = (instruction: JsonRecord) => {
    const destination = own(instruction, 'destination');
    return (
      own(instruction, 'deviceNodeId') === deviceNodeId() &&
      isRecord(destination) &&
      own(destination, 'rootKind') === 'artifacts_library' &&
      LIBRARY_CATEGORY_DIR_SET.has(own(destination, 'categoryDir')) &&
      libraryFileName(own(destination, 'fileName')) !== null &&
      own(destination, 'onNameTaken') === 'rename_file'
    );
  };

  return {
    /** Where a version went. A Core without the route knows of nothing. */
    async deliveries(artifactId: string, artifactVersionId: string): Promise<DeliveryFact[]> {
      const path = artifactGatewayRoutes.deliveries.pathOrNull({ artifactId, artifactVersionId });
      if (!path) throw new NativeArtifactError('native_artifact_request_invalid', 'Artifact reference is invalid.');
      const answer = await request('GET', path, { topLevelError: true }).catch(error => {
        if (isStatus(error, 404)) return null;
        throw error;
      });
      const rows = answer && isRecord(answer.data) ? own(answer.data, 'deliveries') : null;
      const ofVersion = where(delivered, fact => fact.artifactVersionId === artifactVersionId);
      const read = readable(
        row => {
          const fact = ofVersion(row);
          if (!fact || !isRecord(row)) return undefined;
          return {
            category: fact.category,
            location: fact.location,
            via: textOf(own(row, 'via')),
            path: fact.path.slice(0, MAX_PATH),
            selfContained: own(row, 'selfContained') === true,
            deliveredAt: textOf(own(row, 'deliveredAt')),
          };
        },
        { keep: MAX_FACTS },
      );
      return read(Array.isArray(rows) ? rows : []) ?? [];
    },

    /** Asks where a version is to land on this device. */
    async deliverInstruction(version: Version): Promise<LandingAnswer> {
      const nothing = { instruction: null, notSelfContainedReason: null };
      const path = artifactGatewayRoutes.deliver.pathOrNull(version);
      if (!path) throw new NativeArtifactError('native_artifact_request_invalid', 'Artifact reference is invalid.');
      let data: unknown;
      try {
        ({ data } = await request('POST', path, { body: { deviceNodeId: deviceNodeId() }, topLevelError: true }));
      } catch (error) {
        if (error instanceof NativeArtifactError && error.code === NOT_SELF_CONTAINED) {
          const reason = reasonCode(own(error.detail ?? {}, 'reason')) ?? NOT_SELF_CONTAINED;
          return { instruction: null, notSelfContainedReason: reason };
        }
        if (isStatus(error, 404)) return nothing;
        throw error;
      }
      if (!isRecord(data) || !Object.hasOwn(data, 'instruction')) return nothing;
      const instruction = own(data, 'instruction');
      const location = isRecord(instruction) ? own(instruction, 'location') : null;
      const isValid =
        isRecord(instruction) &&
        isRecord(own(instruction, 'deliverable')) &&
        (location === 'project_folder' ||
          location === 'download' ||
          (location === 'artifacts_library' && isForThisLibrary(instruction)));
      if (!isValid) {
        const message = 'VeskBrell returned an invalid landing instruction.';
        throw new NativeArtifactError('artifact_deliver_instruction_invalid', message);
      }
      return { instruction, notSelfContainedReason: null };
    },

    /** A version as one page of HTML, verified; null when Core has none or it is larger than `max`. */
    async fetchSelfContainedDeliverable(
      artifactId: string,
      artifactVersionId: string,
      max: number,
    ): Promise<Uint8Array | null> {
      const path = artifactGatewayRoutes.deliverable.pathOrNull({ artifactId, artifactVersionId });
      if (!path) return null;
      try {
        const { response } = await request('GET', path, { raw: true, timeoutMs: DELIVERABLE_TIMEOUT_MS });
        const { headers, body } = response;
        const wanted = /^sha-256=:([A-Za-z0-9+/]{43}=):$/.exec(headers.get('content-digest')?.trim() ?? '')?.[1];
        if (!wanted || !/^text\/html\s*(?:;|$)/i.test(headers.get('content-type') ?? '')) {
          await body?.cancel();
          return null;
        }
        const digest = createHash('sha256');
        const bytes = await boundedBody(response, { max, digest });
        return bytes.length > 0 && digest.digest('base64') === wanted ? bytes : null;
      } catch (error) {
        const code = error instanceof NativeArtifactError ? error.code : 'core_request_failed';
        log.warn(`Self-contained deliverable unavailable (${code}).`);
        return null;
      }
    },
  };
}
