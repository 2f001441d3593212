/** The artifacts of a run of the runtime: one of them, pages of them, and how one is shown. */
import { compareIds } from '../../../shared/collation.ts';
import { asSent, list, nullable, optional, type Read, record, rules } from '../../../shared/reading/read.ts';
import { bool, code, count, digest, int, oneOf, text, time } from '../../../shared/reading/values.ts';
import { isNotEarlier } from '../../artifacts/forms.ts';

const id = text(512);
const TEXT_KINDS = new Set(['code', 'markdown', 'terminal', 'log', 'text']);

/** How an artifact of this kind must say that it can be shown. */
export function expectedPreviewCapability(kind: string) {
  if (kind === 'html') return { level: 'full_preview', renderer: 'runtime_html_sandbox_v1', ready: true };
  return TEXT_KINDS.has(kind)
    ? { level: 'managed_preview', renderer: 'runtime_text_sandbox_v1', ready: true }
    : { level: 'file_card', renderer: null, ready: false };
}

const encode = (part: string) => encodeURIComponent(part.toWellFormed());
export const runtimePreviewPath = (runId: string, artifactId: string, artifactVersionId: string): string =>
  `/v1/runtime/runs/${encode(runId)}/artifacts/${encode(artifactId)}/versions/${encode(artifactVersionId)}/preview`; // assumed

const MAX_DATE_MILLIS = 8.64e15;
const CURSOR = /^rac1:(\d{1,16}):(runtime_artifact_version_[A-Za-z0-9_.:-]+)$/;

export interface RuntimeArtifactCursor {
  millis: number;
  artifactVersionId: string;
}

/** Null when the text is no cursor. */
export function cursorParts(cursor: unknown): RuntimeArtifactCursor | null {
  const [, digits, artifactVersionId] = (typeof cursor === 'string' && CURSOR.exec(cursor)) || [];
  const millis = Number(digits);
  return artifactVersionId !== undefined && Number.isSafeInteger(millis) && millis <= MAX_DATE_MILLIS
    ? { millis, artifactVersionId }
    : null;
}

const isAfter = (one: RuntimeArtifactCursor, other: RuntimeArtifactCursor) =>
  (one.millis - other.millis || compareIds(one.artifactVersionId, other.artifactVersionId)) > 0;

const capability = asSent(record({ level: code(120), renderer: nullable(code(120)), ready: bool }));
const snapshot = asSent(
  record({
    artifactId: id,
    runId: id,
    activeArtifactVersionId: id,
    createdAt: time,
    updatedAt: time,
    version: asSent(
      record({
        artifactId: id,
        runId: id,
        artifactVersionId: id,
        kind: text(120),
        content: asSent(record({ contentDigest: digest })),
      }),
    ),
    preview: asSent(
      record({
        capability,
        currentAttempt: nullable(asSent(record({ artifactVersionId: id }))),
        lastKnownGood: nullable(asSent(record({ artifactVersionId: id, contentDigest: digest, previewPath: text() }))),
      }),
    ),
  }),
);
export type RuntimeArtifactSnapshotV1 = Read<typeof snapshot>;

function isSnapshotConsistent(it: RuntimeArtifactSnapshotV1): boolean {
  const { version, preview, artifactId, runId } = it;
  const { currentAttempt, lastKnownGood, capability } = preview;
  const expected = expectedPreviewCapability(version.kind);
  return (
    version.artifactId === artifactId &&
    version.runId === runId &&
    version.artifactVersionId === it.activeArtifactVersionId &&
    isNotEarlier(it.updatedAt, it.createdAt) &&
    capability.level === expected.level &&
    capability.renderer === expected.renderer &&
    capability.ready === expected.ready &&
    (currentAttempt === null || currentAttempt.artifactVersionId === version.artifactVersionId) &&
    (lastKnownGood?.artifactVersionId !== it.activeArtifactVersionId ||
      lastKnownGood.contentDigest === version.content.contentDigest) &&
    (lastKnownGood === null ||
      lastKnownGood.previewPath === runtimePreviewPath(runId, artifactId, lastKnownGood.artifactVersionId))
  );
}

export const RuntimeArtifactSnapshotV1 = rules(snapshot, (value, report) => {
  if (!isSnapshotConsistent(value)) report('Runtime artifact snapshot identities are inconsistent.');
});

const page = asSent(
  record({
    artifacts: list(RuntimeArtifactSnapshotV1),
    cursor: nullable(text(1_024)),
    limit: int(1),
    hasMore: bool,
    nextCursor: nullable(text(1_024)),
  }),
);

function isPageConsistent({ artifacts, cursor, limit, hasMore, nextCursor }: Read<typeof page>): boolean {
  const places = artifacts.map(it => ({
    millis: Date.parse(it.updatedAt),
    artifactVersionId: it.activeArtifactVersionId,
  }));
  const differs = (of: (it: RuntimeArtifactSnapshotV1) => string) => new Set(artifacts.map(of)).size;
  const last = places.at(-1);
  const before = [cursorParts(cursor), ...places];
  return (
    differs(it => it.runId) <= 1 &&
    differs(it => it.activeArtifactVersionId) === artifacts.length &&
    differs(it => it.artifactId) === artifacts.length &&
    artifacts.length <= limit &&
    places.every((place, at) => before[at] === null || isAfter(place, before[at]!)) &&
    (hasMore
      ? artifacts.length === limit && !!last && nextCursor === `rac1:${last.millis}:${last.artifactVersionId}`
      : nextCursor === null)
  );
}

export const RuntimeArtifactPageV1 = rules(page, (value, report) => {
  if (!isPageConsistent(value)) report('Runtime artifact page facts are inconsistent.');
});

const content = { contentDigest: digest, mimeType: text(256), byteLength: count };
const descriptor = asSent(
  record({
    runId: id,
    artifactId: id,
    artifactVersionId: id,
    selection: oneOf(['requested_version', 'last_known_good']),
    capability: asSent(record({ level: code(120), ready: bool })),
    currentAttempt: asSent(record({ artifactVersionId: id, status: code(120), failureCode: nullable(code(160)) })),
    lastKnownGood: asSent(record({ artifactVersionId: id, contentDigest: digest })),
    delivery: asSent(
      record({
        path: text(),
        mode: oneOf(['descriptor_only', 'controlled_renderer']),
        content: asSent(record(content)),
        renderer: optional(
          nullable(
            asSent(
              record({
                ...content,
                conversionReceipt: asSent(record({ sourceContentDigest: digest })),
                capability: asSent(record({ level: code(120) })),
              }),
            ),
          ),
        ),
      }),
    ),
  }),
);
type Descriptor = Read<typeof descriptor>;

function isDeliveryConsistent({ delivery, lastKnownGood, capability }: Descriptor): boolean {
  const { renderer, content } = delivery;
  if (delivery.mode === 'descriptor_only') return content.contentDigest === lastKnownGood.contentDigest;
  return (
    !!renderer &&
    renderer.contentDigest === content.contentDigest &&
    renderer.mimeType === content.mimeType &&
    renderer.byteLength === content.byteLength &&
    renderer.conversionReceipt.sourceContentDigest === lastKnownGood.contentDigest &&
    renderer.capability.level === capability.level
  );
}

function isSelectionConsistent({ selection, artifactVersionId, currentAttempt, lastKnownGood }: Descriptor): boolean {
  const hasSucceeded = currentAttempt.status === 'succeeded';
  const isOfRequested = currentAttempt.artifactVersionId === artifactVersionId;
  const isKnownGood = lastKnownGood.artifactVersionId === currentAttempt.artifactVersionId;
  return selection === 'requested_version'
    ? hasSucceeded && currentAttempt.failureCode === null && isOfRequested && isKnownGood
    : isOfRequested && (!hasSucceeded || isKnownGood);
}

/** How the preview of one version is shown. */
export const RuntimePreviewDescriptorV1 = rules(descriptor, (value, report) => {
  const { runId, artifactId, lastKnownGood } = value;
  const isConsistent =
    value.capability.ready &&
    value.delivery.path === runtimePreviewPath(runId, artifactId, lastKnownGood.artifactVersionId) &&
    isDeliveryConsistent(value) &&
    isSelectionConsistent(value);
  if (!isConsistent) report('Runtime preview descriptor facts are inconsistent.');
});
