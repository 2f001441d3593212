/** A conversation that becomes a project, alone or with an artifact of it. */
import { AssistantConversationMetadataV1 } from '../../core-contracts/conversations/metadata.ts';
import { ProjectWorkspaceSourceV1 } from '../../core-contracts/projects/projectRequests.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { exact, isRecord, own, type Read, where } from '../../shared/reading/read.ts';
import { bytes, count, like, oneOf } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  assertContext,
  isEmptyConversationProjectBinding,
  parseProjectWorkspaceProjection,
  projectEnvelope,
} from './projectWorkspace.ts';
import { must, recordOf } from './strictRecords.ts';

const LABEL = 'Project promotion';
const KEYS = ['title', 'source', 'importMode', 'idempotencyKey', 'expectedConversationVersion'];
const words = where(bytes(512), value => value === value.trim());
const importMode = oneOf(['primary', 'manifest', 'empty']);
const emptySource = exact({ conversationId: words });
const key = like(/^[!-~]{1,256}$/);

type Source = Read<typeof emptySource> | ProjectWorkspaceSourceV1;
export interface ProjectPromotionRequest {
  title: string;
  source: Source;
  importMode: Read<typeof importMode>;
  idempotencyKey: string;
  expectedConversationVersion?: number;
}

/** What is sent; throws the first thing that is wrong with the wish. */
export function parseProjectWorkspaceConversationPromotionRequest(input: unknown): ProjectPromotionRequest {
  const given = recordOf(input, `${LABEL} request`);
  must(
    Object.keys(given).every(one => KEYS.includes(one)),
    `${LABEL} request contains unsupported fields.`,
  );
  const title = words(given['title']);
  must(title, `${LABEL} title is invalid.`);
  const mode = importMode(given['importMode'] ?? 'primary');
  must(mode, `${LABEL} import mode is invalid.`);
  const isEmpty = mode === 'empty';
  const source: Source | undefined = isEmpty
    ? emptySource(given['source'])
    : parse(ProjectWorkspaceSourceV1, given['source']);
  must(source, 'An empty project promotion names only the source conversation.');
  must(source.conversationId, `${LABEL} requires the source conversation.`);
  const idempotencyKey = key(given['idempotencyKey']);
  must(idempotencyKey, `${LABEL} idempotency key is invalid.`);
  const request = { title, source, importMode: mode, idempotencyKey };
  if (!Object.hasOwn(given, 'expectedConversationVersion')) return request;
  const expectedConversationVersion = count(given['expectedConversationVersion']);
  must(expectedConversationVersion !== undefined, `${LABEL} expected version is invalid.`);
  return { ...request, expectedConversationVersion };
}

const FROM_ARTIFACT = ['runId', 'conversationId', 'artifactId', 'artifactVersionId'] as const;

export function parseProjectWorkspaceConversationPromotionResponse(
  value: unknown,
  context: Pick<ProductContext, 'contextId'>,
  source?: Source,
) {
  const answer = projectEnvelope(value, 'replayed', 'project', 'conversation');
  const { replayed } = answer;
  must(typeof replayed === 'boolean', `${LABEL} replay fact is invalid.`);
  const project = assertContext(parseProjectWorkspaceProjection(answer['project']), context);
  // Who created the conversation is a fact for the list of conversations.
  const { createdBy: _, ...metadata } = recordOf(answer['conversation'], `${LABEL} conversation`);
  const conversation = parse(AssistantConversationMetadataV1, metadata);
  const { binding } = project;
  const isSource = binding.conversationId === conversation.conversationId;
  must(isSource, `${LABEL} conversation does not match the project source.`);
  const isBound = replayed || conversation.projectId === project.projectId;
  must(isBound, 'A fresh project promotion must bind the conversation to the new project.');
  if (source && 'runId' in source) {
    const isChosen = FROM_ARTIFACT.every(fact => binding[fact] === source[fact]);
    must(isChosen, `${LABEL} binding does not match the selected artifact.`);
  } else if (source) {
    const isEmpty = isEmptyConversationProjectBinding(binding) && binding.conversationId === source.conversationId;
    must(isEmpty, `${LABEL} binding does not match the promoted conversation.`);
  }
  return Object.freeze({ replayed, project, conversation });
}

/** Core's code of a refusal, or null. */
export function projectWorkspaceFailureCode(payload: unknown): string | null {
  if (!isRecord(payload)) return null;
  const error = own(payload, 'error');
  const nested = isRecord(error) ? (own(error, 'code') ?? null) : null;
  return failureCode(nested ?? own(payload, 'code')) ?? null;
}
const failureCode = like(/^[a-z][a-z0-9_.:-]{0,95}$/);

const FAILURES = {
  assistant_conversation_project_conflict: 'conversation_in_project',
  assistant_conversation_run_active: 'run_active',
  assistant_conversation_project_unavailable: 'project_unavailable',
  assistant_conversation_version_conflict: 'stale',
  project_workspace_idempotency_conflict: 'stale',
  project_workspace_source_not_found: 'source_missing',
  assistant_conversation_not_found: 'source_missing',
  assistant_conversation_deleted: 'source_missing',
  project_workspace_request_invalid: 'invalid_request',
  project_workspace_unavailable: 'retryable',
  core_gateway_unavailable: 'retryable',
  core_gateway_timeout: 'retryable',
  rate_limited: 'retryable',
} as const;
export type ProjectPromotionFailure = (typeof FAILURES)[keyof typeof FAILURES] | 'unknown';

export const classifyProjectWorkspaceConversationPromotionFailure = (code: string | null): ProjectPromotionFailure =>
  code === null ? 'retryable' : Object.hasOwn(FAILURES, code) ? FAILURES[code as keyof typeof FAILURES] : 'unknown';
