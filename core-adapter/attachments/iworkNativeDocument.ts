/** Core's conversion of a Pages, Keynote or Numbers document, as the BFF answers it for one version. */
import { IWORK_FAMILIES, IWorkNativeDocumentBundleV1 } from '../../core-contracts/artifacts/nativeDocument.ts';
import { asSent, exact, optional, type Read } from '../../shared/reading/read.ts';
import { bool, is } from '../../shared/reading/values.ts';

const answer = asSent(exact({ ok: is(true), replayed: optional(bool), bundle: IWorkNativeDocumentBundleV1 }));
export type AssistantIWorkNativeResponse = Read<typeof answer>;

export class AssistantIWorkNativeTransportError extends Error {
  override readonly name = 'AssistantIWorkNativeTransportError';
  readonly code = 'assistant_iwork_native_transport_invalid';

  constructor() {
    super('Assistant native iWork projection is invalid.');
  }
}

export function parseAssistantIWorkNativeResponse(
  input: unknown,
  { artifactId, artifactVersionId }: { artifactId: string; artifactVersionId: string },
): AssistantIWorkNativeResponse {
  const read = answer(input);
  if (!read) throw new AssistantIWorkNativeTransportError();
  const { binding, source, converter, preview, companion } = read.bundle;
  const family = IWORK_FAMILIES[source.family];
  const version = `/api/artifacts/${encodeURIComponent(artifactId)}/versions/${encodeURIComponent(artifactVersionId)}`;
  const isExpected =
    binding.domain === 'assistant' &&
    binding.conversationId !== null &&
    binding.artifactId === artifactId &&
    binding.sourceArtifactVersionId === artifactVersionId &&
    source.mimeType === family.mimeType &&
    converter.nativeApplication === family.application &&
    [preview, companion].every(
      file => file === null || file.contentUrl === `${version}/native-document/files/${file.fileId}`,
    );
  if (!isExpected) throw new AssistantIWorkNativeTransportError();
  return read;
}
