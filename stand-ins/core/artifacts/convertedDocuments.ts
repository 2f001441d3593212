/** Makes a PDF and a file for other programs of a Pages, Keynote or Numbers document, when somebody asks for them. */
import { createHash } from 'node:crypto';
import { IWORK_FAMILIES, type IWorkFamily } from '../../../core-contracts/artifacts/nativeDocument.ts';
import { artifactDeliveryRoutes, artifactRoutes } from '../../../core-contracts/artifacts/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, serve } from '../server/handlers.ts';

const CONVERSION_MS = 1_500;
const GRANT_MS = 300_000;
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const contentOf = (role: string, title: string) =>
  role === 'preview' ? `%PDF-1.4\n% ${title}\n%%EOF\n` : `The words of ${title}`;

interface Job {
  bundleId: string;
  jobId: string;
  begunAt: number;
  files: { fileId: string; role: 'preview' | 'companion' }[];
}
type WithVersion = AskedByUser & { values: { artifactId: string; artifactVersionId: string } };

export function convertedDocumentHandlers({ accounts, artifacts, clock, records }: Core) {
  const jobs = records.listed<Job>('document-conversions');
  const grants = records.listed<{ token: string; userId: string; mimeType: string; content: string }>(
    'document-grants',
  );

  function documentOf({ account, values: { artifactId, artifactVersionId } }: WithVersion) {
    const made = artifacts.whole(artifactId, artifactVersionId, account.userId);
    const [first] = made?.files ?? [];
    const families = Object.keys(IWORK_FAMILIES) as IWorkFamily[];
    const family = families.find(one => IWORK_FAMILIES[one].mimeType === first?.mimeType);
    return made && first && family ? { made, first, family } : null;
  }

  function told({ made: { version }, first, family }: NonNullable<ReturnType<typeof documentOf>>, job: Job) {
    const { artifactId, artifactVersionId: sourceArtifactVersionId, conversationId, runId } = version;
    const { application, mimeType, companionMimeType } = IWORK_FAMILIES[family];
    const isDone = clock.now() >= job.begunAt + CONVERSION_MS;
    const file = (wanted: string) => {
      const { fileId, role } = job.files.find(one => one.role === wanted)!;
      const content = contentOf(role, version.title);
      return {
        fileId,
        role,
        mimeType: role === 'preview' ? 'application/pdf' : companionMimeType,
        byteLength: Buffer.byteLength(content),
        contentDigest: sha256(content),
        contentUrl: `${artifactRoutes.nativeDocument.path({ artifactId, artifactVersionId: sourceArtifactVersionId })}/files/${fileId}`,
      };
    };
    const source = { family, mimeType, byteLength: first.byteLength, contentDigest: first.contentHash };
    return {
      type: 'artifact_native_document.bundle.v1',
      bundleId: job.bundleId,
      jobId: job.jobId,
      binding: { domain: 'assistant', conversationId, runId, artifactId, sourceArtifactVersionId },
      source: { ...source, artifactContentDigest: version.contentHash },
      lifecycle: isDone ? 'succeeded' : 'processing',
      generation: 1,
      failure: null,
      converter: {
        profileId: 'iwork_native_v1',
        workerPlatform: 'darwin/arm64',
        nativeApplication: application,
        buildId: 'b1',
      },
      preview: isDone ? file('preview') : null,
      companion: isDone ? file('companion') : null,
      lastKnownGood: isDone ? { relationship: 'advanced', bundleId: job.bundleId } : null,
      createdAt: iso(job.begunAt),
      updatedAt: iso(isDone ? job.begunAt + CONVERSION_MS : job.begunAt),
    };
  }

  return [
    ...serve(artifactRoutes, accounts.signedIn, {
      nativeDocument(request) {
        const found = documentOf(request);
        if (!found) return notFound('document');
        const { artifactVersionId } = request.values;
        if (request.method === 'POST' && !jobs.get(artifactVersionId)) {
          jobs.put(artifactVersionId, {
            bundleId: hex('native_document_bundle'),
            jobId: hex('native_document_job'),
            begunAt: clock.now(),
            files: (['preview', 'companion'] as const).map(role => ({ fileId: hex('native_document_file'), role })),
          });
        }
        const job = jobs.get(artifactVersionId);
        return job ? ok({ bundle: told(found, job) }) : notFound('conversion');
      },
    }),
    ...serve(artifactDeliveryRoutes, accounts.signedIn, {
      grants({ account, body }) {
        const { fileId, disposition } = body;
        const [artifactId, artifactVersionId] = [String(body['artifactId']), String(body['artifactVersionId'])];
        const version = { artifactId, artifactVersionId };
        const found = documentOf({ account, values: version } as WithVersion);
        const file = jobs.get(artifactVersionId)?.files.find(one => one.fileId === fileId);
        if (!found || !file) return notFound('file');
        const content = contentOf(file.role, found.made.version.title);
        const { companionMimeType } = IWORK_FAMILIES[found.family];
        const contentType = file.role === 'preview' ? 'application/pdf' : companionMimeType;
        const grantId = hex('delivery_grant');
        const token = createHash('sha256').update(hex('token')).digest('base64url');
        grants.put(grantId, { token, userId: account.userId, mimeType: contentType, content });
        const grant: JsonRecord = {
          type: 'artifact_delivery.grant.v1',
          grantId,
          ...version,
          contentType,
          disposition,
          contentDigest: sha256(content),
          byteLength: Buffer.byteLength(content),
          deliveryUrl: `/v1/artifact-delivery/content/${grantId}/${token}`,
          expiresAt: iso(clock.now() + GRANT_MS),
        };
        return ok({ grant });
      },
      open({ account, values }) {
        const grant = grants.get(values.deliveryGrantId);
        const isTheirs = grant?.token === values.deliveryToken && grant.userId === account.userId;
        return isTheirs
          ? new Reply(200, Buffer.from(grant.content), { 'content-type': grant.mimeType })
          : notFound('grant');
      },
    }),
  ];
}
