/** Saves what Core has made of a Pages, Keynote or Numbers document: a PDF, and a file that other programs open. */
import { createArtifactDeliveryClient } from '../../core-adapter/artifacts/artifactDelivery.ts';
import { ARTIFACT_DELIVERY_V1_LIMITS } from '../../core-contracts/artifacts/deliveryGrant.ts';
import type { IWorkNativeDocumentBundleV1 } from '../../core-contracts/artifacts/nativeDocument.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { own } from '../../shared/reading/read.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { SaveAs } from '../artifacts/saveDestinations.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import type { AskBff, ConversationScopes } from '../shared/core-requests/chatRequests.ts';
import { type CoreReads, readBytes } from '../shared/core-requests/readBytes.ts';
import type { HeldConversations } from './heldConversations.ts';

export interface ConvertedDocumentsOptions {
  held: HeldConversations;
  askBff: AskBff;
  /** The BFF. */
  core: CoreReads;
  scopes: Pick<ConversationScopes, 'headersFor'>;
  saveAs: SaveAs;
}

const READ_MS = 60_000;
const ENDINGS = { pages: 'docx', keynote: 'pptx', numbers: 'xlsx' } as const;

class Refused extends Error {
  readonly code: string;
  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

function refusalOf(error: unknown): Refusal {
  const trouble = error instanceof NativeArtifactError ? own(error.detail ?? {}, 'trouble') : null;
  const code = trouble ?? (error instanceof Error && 'code' in error ? error.code : null);
  return { success: false, error: messageOf(error), ...(typeof code === 'string' && { code }) };
}

export function createConvertedDocuments({ held, askBff, core, scopes, saveAs }: ConvertedDocumentsOptions) {
  return {
    async handleSaveConvertedArtifact(
      sessionId: string,
      { artifactId, artifactVersionId }: ArtifactVersionRef,
      role: 'preview' | 'companion',
    ): Promise<{ success: true; savedTo: string | null } | Refusal> {
      const { state, ended } = held.of(sessionId);
      const version = state?.artifactState.snapshotsByVersionId.get(artifactVersionId)?.version;
      const facts = state?.artifactState.iworkNativeBySourceVersionId.get(artifactVersionId);
      const bundle = facts as IWorkNativeDocumentBundleV1 | undefined;
      const file = bundle?.[role];
      if (!version || !file) return { success: false, code: 'artifact_unknown' };
      const { fileId, contentDigest } = file;

      const grants = createArtifactDeliveryClient(async (path, { method, body }) => {
        const request = { method, body: JSON.parse(body), token: core.token(), scopeOf: sessionId, signal: ended };
        const { ok, status, data } = await askBff(path, request);
        if (!ok) throw new Refused(`core_http_${status}`);
        return data;
      });
      async function read() {
        const wish = { artifactId, artifactVersionId, fileId, disposition: 'attachment' };
        const { navigationUrl } = await grants.createGrant(wish);
        const answer = await readBytes(core, {
          path: navigationUrl,
          accept: file!.mimeType,
          headers: scopes.headersFor(sessionId),
          max: ARTIFACT_DELIVERY_V1_LIMITS.byteLength,
          timeoutMs: READ_MS,
          isPatient: true,
        });
        if (answer.state !== 'read') throw new Refused('code' in answer ? answer.code : answer.state);
        // It lands only with the digest that Core has named.
        return { bytes: answer.bytes, contentDigest };
      }
      try {
        const ending = role === 'preview' ? 'pdf' : ENDINGS[bundle.source.family];
        return { success: true, savedTo: await saveAs(`${version.title}.${ending}`, read) };
      } catch (error) {
        return refusalOf(error);
      }
    },
  };
}
