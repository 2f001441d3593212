import { createHash } from 'node:crypto';
import {
  assistantArtifactCursorForV1,
  compareArtifactCursors,
} from '../../../core-contracts/artifacts/assistantArtifact.ts';
import { artifactRoutes } from '../../../core-contracts/artifacts/routes.ts';
import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import { coreFileRoutes } from '../../../core-contracts/attachments/fileRoutes.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import type { Conversations, Message } from './conversations.ts';

/** What a run commits: a version with its files, the primary one first. */
export interface NewVersion {
  artifactId: string;
  artifactVersionId: string;
  title: string;
  artifactKind: string;
  /** Of pictures, sound and films the content has a character for each byte. */
  files: { filePath: string; mimeType: string; content: string }[];
  /** Its preview fails, until it is repaired. */
  isBroken?: boolean;
  /** Of an edit. */
  parentArtifactVersionId?: string;
}

interface Made {
  version: Omit<NewVersion, 'files' | 'isBroken' | 'parentArtifactVersionId'> & {
    conversationId: string;
    runId: string;
    createdAt: string;
    versionNumber: number;
    parentArtifactVersionId: string | null;
    fileCount: number;
    primaryFilePath: string;
    contentHash: string;
  };
  files: { filePath: string; mimeType: string; contentHash: string; byteLength: number }[];
  contents: string[];
  isBroken: boolean;
  /** When it will work, if somebody wished for that. */
  worksAt?: number;
}
const REPAIR_MS = 2_000;

const hash = (data: string | Uint8Array) => createHash('sha256').update(data).digest('hex');
const bytesIn = ({ mimeType }: { mimeType: string }, content: string) =>
  Buffer.from(content, /^(?:image\/(?!svg)|audio\/|video\/)/.test(mimeType) ? 'latin1' : 'utf8');
const PAGE = 50;

export type Artifacts = ReturnType<typeof openArtifacts>;

/** The versions that runs have made, with their files. */
export function openArtifacts(of: { records: Records; clock: Clock; conversations: Conversations }) {
  const { records, clock, conversations } = of;
  const versions = records.listed<Made>('artifacts');
  const placeOf = (one: Made) => assistantArtifactCursorForV1(one.version);

  function made({ runId, conversationId }: AssistantRunV1, of: NewVersion, createdAt: string): Made {
    const { files, isBroken = false, ...version } = of;
    const [primary] = files;
    const parent = versions.get(of.parentArtifactVersionId ?? '')?.version;
    const committed = files.map(({ content, ...file }) => {
      const bytes = bytesIn(file, content);
      return { ...file, contentHash: hash(bytes), byteLength: bytes.byteLength };
    });
    return {
      version: {
        ...version,
        conversationId,
        runId,
        createdAt,
        versionNumber: (parent?.versionNumber ?? 0) + 1,
        parentArtifactVersionId: parent?.artifactVersionId ?? null,
        fileCount: files.length,
        primaryFilePath: primary!.filePath,
        contentHash: hash(committed.map(file => `${file.filePath} ${file.contentHash}`).join('\n')),
      },
      files: committed,
      contents: files.map(file => file.content),
      isBroken,
    };
  }

  /** How its preview was tried last. */
  function attemptOf({ version: { artifactVersionId, createdAt: startedAt }, isBroken, worksAt }: Made) {
    if (!isBroken) return null;
    const attemptId = `attempt_${artifactVersionId}`;
    const failed = { attemptId, artifactVersionId, status: 'failed', errorCode: 'preview_script_error', startedAt };
    const isRepaired = worksAt !== undefined && clock.now() >= worksAt;
    return isRepaired ? { ...failed, attemptId: `${attemptId}_2`, status: 'succeeded', errorCode: null } : failed;
  }

  /** Made anew in the same chat, under the same title. */
  function supersededBy({ version: { conversationId, title, artifactId, createdAt } }: Made) {
    const newest = ofConversation(conversationId).findLast(({ version }) => version.title === title)?.version;
    if (!newest || newest.artifactId === artifactId || newest.createdAt <= createdAt) return {};
    return {
      supersededByArtifactId: newest.artifactId,
      supersededByArtifactVersionId: newest.artifactVersionId,
    };
  }

  /** With what a newer Core says beside the version. */
  const told = (made: Made) => ({
    version: { ...made.version, lineage: 'project', versionLabel: `v${made.version.versionNumber}` },
    files: made.files,
    manifest: { entrypoint: made.version.primaryFilePath, files: made.files.map(file => file.filePath) },
    preview: {
      capability: { runtime: 'html', canPreview: false },
      currentAttempt: attemptOf(made),
      lastKnownGood: null,
    },
    series: { id: made.version.artifactId, title: made.version.title, ...supersededBy(made) },
    previewBlocker: null,
    editedBy: null,
  });

  const ofConversation = (conversationId: string) =>
    versions
      .all()
      .filter(one => one.version.conversationId === conversationId)
      .sort((left, right) => compareArtifactCursors(placeOf(left), placeOf(right)));
  conversations.onDeleted(conversationId => {
    for (const { version } of ofConversation(conversationId)) versions.delete(version.artifactVersionId);
  });

  /** With what its files hold. */
  function whole(artifactId: string, artifactVersionId: string, userId: string) {
    const found = versions.get(artifactVersionId);
    const isTheirs = found && conversations.get(found.version.conversationId, userId);
    return isTheirs && found.version.artifactId === artifactId ? found : null;
  }

  return {
    /** What one of a version's files holds; null when it has no such file. */
    fileOf({ files, contents }: ReturnType<typeof made>, filePath: string): Buffer | null {
      const at = files.findIndex(file => file.filePath === filePath);
      return at < 0 ? null : bytesIn(files[at]!, contents[at]!);
    },
    commit(run: AssistantRunV1, of: NewVersion, createdAt: string) {
      const version = made(run, of, createdAt);
      versions.put(of.artifactVersionId, version);
      return version;
    },
    get(artifactId: string, artifactVersionId: string, userId: string) {
      const found = whole(artifactId, artifactVersionId, userId);
      return found && told(found);
    },
    whole,
    /** What there is to look at: the version before it as long as its own preview fails. */
    lastGood(made: Made): Made {
      const before = versions.get(made.version.parentArtifactVersionId ?? '');
      return (attemptOf(made)?.status === 'failed' && before) || made;
    },
    repair: (made: Made) => versions.put(made.version.artifactVersionId, { ...made, worksAt: clock.now() + REPAIR_MS }),
    /** Of all files that it ever had. */
    digestsOf: (artifactId: string) =>
      versions
        .all()
        .flatMap(one => (one.version.artifactId === artifactId ? one.files.map(file => file.contentHash) : [])),
    /** As the list of what a run made names them. */
    ofRun: ({ runId, conversationId, assistantMessageId: messageId }: AssistantRunV1) =>
      ofConversation(conversationId)
        .filter(one => one.version.runId === runId)
        .map(({ version, files }) => ({
          artifactId: version.artifactId,
          conversationId,
          messageId,
          title: version.title,
          kind: version.artifactKind,
          entrypoint: version.primaryFilePath,
          version: version.versionNumber,
          files: files.map(({ filePath: path, mimeType, byteLength: size }) => ({ path, mimeType, size })),
          createdAt: version.createdAt,
        })),
    /** The oldest versions of the conversation. */
    page(conversationId: string) {
      const all = ofConversation(conversationId);
      const first = all.slice(0, PAGE);
      const nextCursor = first.length > 0 ? placeOf(first.at(-1)!) : null;
      return {
        conversationId,
        artifacts: first.map(told),
        cursor: { requestedAfterCursor: null, nextCursor, hasMore: all.length > PAGE, limit: PAGE },
      };
    },
    /** The versions that messages bring. */
    namedBy: (messages: readonly Message[]) =>
      messages.flatMap(({ artifactCard }) => {
        const version = versions.get((artifactCard as NewVersion | undefined)?.artifactVersionId ?? '');
        return version ? [told(version)] : [];
      }),
  };
}

const sha256 = (bytes: Uint8Array) => `sha-256=:${createHash('sha256').update(bytes).digest('base64')}:`;

export const artifactHandlers = ({ accounts, artifacts, clock }: Core) => [
  ...serve(coreFileRoutes, accounts.signedIn, {
    artifactFile({ account, values, path }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      const filePath = new URLSearchParams(path.split('?')[1]).get('filePath') ?? '';
      const bytes = version && artifacts.fileOf(version, filePath);
      if (!bytes) return notFound('file');
      return new Reply(200, bytes, { 'content-type': 'application/octet-stream', 'content-digest': sha256(bytes) });
    },
    artifactPlay({ account, values, path, headers }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      const filePath = new URLSearchParams(path.split('?')[1]).get('filePath') ?? '';
      const bytes = version && artifacts.fileOf(version, filePath);
      if (!bytes) return notFound('file');
      const type = version.files.find(file => file.filePath === filePath)!.mimeType;
      if (!/^(?:audio|video)\//.test(type)) {
        return refuse(409, 'assistant_artifact_play_unsupported', 'This is neither sound nor film.');
      }
      const told = { 'content-type': 'application/octet-stream', 'content-digest': sha256(bytes) };
      const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? '') ?? [];
      if (from === undefined) return new Reply(200, bytes, told);
      const end = Math.min(to ? Number(to) : bytes.length, bytes.length - 1);
      const range = `bytes ${from}-${end}/${bytes.length}`;
      return new Reply(206, bytes.subarray(Number(from), end + 1), { ...told, 'content-range': range });
    },
  }),
  ...serve(artifactRoutes, accounts.signedIn, {
    version({ account, values }) {
      const artifact = artifacts.get(values.artifactId, values.artifactVersionId, account.userId);
      return artifact ? ok({ artifact }) : notFound('artifact');
    },
    repairAttempts({ account, values }) {
      const { artifactId, artifactVersionId: baseArtifactVersionId } = values;
      const made = artifacts.whole(artifactId, baseArtifactVersionId, account.userId);
      if (!made?.isBroken) return notFound('repair');
      artifacts.repair(made);
      const at = iso(clock.now());
      const times = { createdAt: at, updatedAt: at };
      const repairAttemptId = hex('repair_attempt');
      return ok({ repairAttempt: { repairAttemptId, artifactId, baseArtifactVersionId, status: 'pending', ...times } });
    },
  }),
];
