/**
 * Reads versions of artifacts as the BFF answers them. The pinned records know neither the BFF's paths nor what a newer
 * Core adds: both are taken off before they read, and put back after it.
 */
import {
  AssistantArtifactConversationPageV1,
  AssistantArtifactSnapshotResponseV1,
  AssistantArtifactSnapshotV1,
} from '../../core-contracts/artifacts/assistantArtifact.ts';
import { type ArtifactPathForm, artifactPreviewPath } from '../../core-contracts/artifacts/versionPath.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import {
  restoreAssistantImagePreviewMode,
  restoreAssistantImagePreviewModePage,
  withholdAssistantImagePreviewMode,
  withholdAssistantImagePreviewModePage,
} from '../attachments/imagePreviewMode.ts';
import {
  restoreAssistantArtifactSeries,
  type WithSeries,
  withholdAssistantArtifactSeries,
  withholdAssistantArtifactSeriesList,
} from './assistantArtifactSeries.ts';

/** An answer whose outer shape cannot be read. */
export class AssistantArtifactTransportError extends Error {
  override readonly name = 'AssistantArtifactTransportError';
  readonly code = 'assistant_artifact_transport_invalid';

  constructor() {
    super('Assistant artifact projection is invalid.');
  }
}

/** A version as this device holds it: with the BFF's paths. */
export type AssistantArtifactSnapshot = WithSeries<AssistantArtifactSnapshotV1>;

/** A copy whose last good preview has the path of the other side. */
export function mapSnapshotPreview<Snapshot>(input: Snapshot, target: ArtifactPathForm): Snapshot {
  const { version, preview } = isRecord(input) ? input : ({} as JsonRecord);
  if (!isRecord(version) || !isRecord(preview)) throw new AssistantArtifactTransportError();
  const { artifactId } = version;
  if (typeof artifactId !== 'string') throw new AssistantArtifactTransportError();
  const { lastKnownGood } = preview;
  if (lastKnownGood === null) return { ...input };
  const artifactVersionId = isRecord(lastKnownGood) ? lastKnownGood.artifactVersionId : null;
  if (!isRecord(lastKnownGood) || typeof artifactVersionId !== 'string') throw new AssistantArtifactTransportError();
  const pathOf = (form: ArtifactPathForm) => artifactPreviewPath(form, { artifactId, artifactVersionId });
  if (lastKnownGood.previewUrl !== pathOf(target === 'core' ? 'browser' : 'core')) {
    throw new AssistantArtifactTransportError();
  }
  return { ...input, preview: { ...preview, lastKnownGood: { ...lastKnownGood, previewUrl: pathOf(target) } } };
}

/** Reads one version with `read`, which gets it as the pinned record knows it. */
function readSnapshot(sent: unknown, read: (artifact: unknown) => AssistantArtifactSnapshotV1) {
  const { snapshot: moded, mode } = withholdAssistantImagePreviewMode(sent);
  const { snapshot, series } = withholdAssistantArtifactSeries(moded);
  const parsed = mapSnapshotPreview(read(mapSnapshotPreview(snapshot, 'core')), 'browser');
  const artifact: AssistantArtifactSnapshot = restoreAssistantImagePreviewMode(parsed, mode);
  return series ? { ...artifact, series } : artifact;
}

/** A version that stands in an answer about something else. */
export const parseAssistantArtifactBffSnapshot = (input: unknown): AssistantArtifactSnapshot =>
  readSnapshot(input, artifact => parse(AssistantArtifactSnapshotV1, artifact));

export function parseAssistantArtifactBffSnapshotResponse(
  input: unknown,
): Omit<AssistantArtifactSnapshotResponseV1, 'artifact'> & { artifact: AssistantArtifactSnapshot } {
  if (!isRecord(input)) throw new AssistantArtifactTransportError();
  let answer: AssistantArtifactSnapshotResponseV1 | undefined;
  const artifact = readSnapshot(input.artifact, sent => {
    answer = parse(AssistantArtifactSnapshotResponseV1, { ...input, artifact: sent });
    return answer.artifact;
  });
  return { ...answer, artifact };
}

export function withholdAssistantArtifactPageSeries<Page>(input: Page) {
  const { list, seriesByVersionId } = withholdAssistantArtifactSeriesList(isRecord(input) ? input.artifacts : null);
  const isSame = !isRecord(input) || list === input.artifacts;
  return { page: isSame ? input : { ...input, artifacts: list }, seriesByVersionId };
}

/** The page with each of its versions as `turn` gives it. */
function mapPage<Page>(page: Page, turn: (artifact: unknown) => unknown): Page {
  return isRecord(page) && Array.isArray(page.artifacts) ? { ...page, artifacts: page.artifacts.map(turn) } : page;
}

export const normalizeAssistantArtifactPageForCore = <Page>(page: Page): Page =>
  mapPage(page, artifact => mapSnapshotPreview(artifact, 'core'));
export const restoreAssistantArtifactPageForBrowser = <Page>(page: Page): Page =>
  mapPage(page, artifact => mapSnapshotPreview(artifact, 'browser'));
export const restoreAssistantArtifactPageSeries = <Page>(
  page: Page,
  seriesByVersionId: Parameters<typeof restoreAssistantArtifactSeries>[1],
): Page =>
  seriesByVersionId.size === 0
    ? page
    : mapPage(page, artifact => restoreAssistantArtifactSeries(artifact, seriesByVersionId));

export type AssistantArtifactPage = Omit<AssistantArtifactConversationPageV1, 'artifacts'> & {
  artifacts: AssistantArtifactSnapshot[];
};

export function parseAssistantArtifactBffConversationPage(input: unknown): AssistantArtifactPage {
  const modes = withholdAssistantImagePreviewModePage(input);
  const { page, seriesByVersionId } = withholdAssistantArtifactPageSeries(modes.page);
  const parsed = parse(AssistantArtifactConversationPageV1, normalizeAssistantArtifactPageForCore(page));
  const restored = restoreAssistantArtifactPageSeries(
    restoreAssistantArtifactPageForBrowser(parsed),
    seriesByVersionId,
  );
  return restoreAssistantImagePreviewModePage(restored, modes.modeByVersionId);
}
