/** What a page may ask of the user's memory and knowledge: each operation makes one request to Core, or refuses. */

import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import {
  ASSISTANT_MEMORY_BATCH_DECISIONS,
  MEMORY_BATCH_DECISION_MAX,
  MEMORY_CONTENT_MAX,
  MEMORY_KINDS,
  MEMORY_SCOPES,
  MEMORY_SENSITIVITIES,
  MEMORY_STATUSES,
  SCOPE_ID,
} from '../../core-contracts/knowledge/memory.ts';
import { knowledgeRoutes, memoryRoutes, personalAgentRoutes } from '../../core-contracts/knowledge/routes.ts';
import {
  KNOWLEDGE_CHUNK_ID,
  KNOWLEDGE_INLINE_MAX_BYTES,
  KNOWLEDGE_SOURCE_KINDS,
  KNOWLEDGE_TEXT_MAX_BYTES,
  KNOWLEDGE_TEXT_TYPES,
} from '../../core-contracts/knowledge/sources.ts';
import type { Method } from '../../core-contracts/routes.ts';
import { base64ByteLength, isBase64 } from '../../shared/base64.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { byteLength } from '../../shared/reading/values.ts';

export interface BridgeRequest {
  method: Exclude<Method, 'DELETE'>;
  /** With its query. */
  path: string;
  body?: JsonRecord;
}

/** The page is told what is wrong, and nothing is sent. */
export class BridgeInputError extends Error {
  override name = 'BridgeInputError';
  readonly code: string;
  readonly status: number;
  constructor(message: string, code = 'memory_input_invalid', status = 400) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

export function bridgeInputFailure(error: unknown) {
  if (!(error instanceof BridgeInputError)) throw error;
  return { success: false as const, error: error.message, code: error.code, status: error.status };
}

const MEMORY_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const PERSONAL_TASK_ID = /^personal_task_[0-9a-f]{32}$/;
const CONTROL = /[\u0000-\u001f\u007f]/;
const GRAPH_FOCUS = /^(?:note|node|tag|note_unresolved):./;
const MAX_REVISION = 2_147_483_647;

function check(holds: unknown, message: string, code?: string, status?: number): asserts holds {
  if (!holds) throw new BridgeInputError(message, code, status);
}
const isOneOf = (members: readonly string[], value: unknown) => typeof value === 'string' && members.includes(value);
const matches = (form: RegExp, value: unknown): value is string => typeof value === 'string' && form.test(value);

/** A record that holds these keys and no others. */
function only(input: unknown, keys: readonly string[], label: string): JsonRecord {
  const given = input ?? {};
  check(isRecord(given) && Object.keys(given).every(key => keys.includes(key)), `${label} is invalid.`);
  return given;
}

/** As it came, ends and all; undefined where there is none. */
function text(value: unknown, max: number, label: string): string | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  check(typeof value === 'string' && value.trim() !== '' && value.length <= max, `${label} is invalid.`);
  return value;
}
function neededText(value: unknown, max: number, label: string): string {
  const given = text(value, max, label);
  check(given !== undefined, `${label} is invalid.`);
  return given;
}

export function boundedInteger(value: unknown, min: number, max: number, label: string): number | undefined {
  if (value === undefined) return undefined;
  const number = typeof value === 'string' && value.trim() === '' ? Number.NaN : Number(value);
  const isPlain = typeof value === 'number' || typeof value === 'string';
  check(isPlain && Number.isSafeInteger(number) && number >= min && number <= max, `${label} is invalid.`);
  return number;
}
function revision(value: unknown): number {
  const given = boundedInteger(value, 1, MAX_REVISION, 'Revision');
  check(given !== undefined, 'Revision is invalid.');
  return given;
}

/** Without what is not there. */
const present = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));

const post = (path: string, body: JsonRecord): BridgeRequest => ({ method: 'POST', path, body: present(body) });

function withQuery(path: string, values: JsonRecord): string {
  const query = new URLSearchParams(Object.entries(present(values)).map(([key, value]) => [key, String(value)]));
  return query.size > 0 ? `${path}?${query}` : path;
}

/** Where a memory or a source holds. The id of another kind of place is left out. */
export function scopeFields({ scope = 'user', projectId, conversationId }: JsonRecord): JsonRecord {
  check(isOneOf(MEMORY_SCOPES, scope), 'Scope is invalid.');
  if (scope === 'project') {
    check(matches(SCOPE_ID, projectId), 'Project id is invalid.');
    return { scope, projectId };
  }
  if (scope === 'conversation') {
    check(matches(SCOPE_ID, conversationId), 'Conversation id is invalid.');
    return { scope, conversationId };
  }
  return { scope };
}
const SCOPE_KEYS = ['scope', 'projectId', 'conversationId'];

export function memoryListRequest(input: unknown): BridgeRequest {
  const { status, q, limit, offset } = only(input, ['status', 'q', 'limit', 'offset'], 'Memory list query');
  const isKnown = typeof status === 'string' && status.split(',').every(one => isOneOf(MEMORY_STATUSES, one));
  check(status === undefined || isKnown, 'Memory status filter is invalid.');
  const query = {
    status,
    q: text(q, 500, 'Search text'),
    limit: boundedInteger(limit, 1, 200, 'Limit'),
    offset: boundedInteger(offset, 0, 100_000, 'Offset'),
  };
  return { method: 'GET', path: withQuery(memoryRoutes.memories.path(), query) };
}

export function memoryCreateRequest(input: unknown): BridgeRequest {
  const given = only(input, ['content', 'kind', ...SCOPE_KEYS], 'Memory');
  const content = neededText(given['content'], MEMORY_CONTENT_MAX, 'Memory content');
  const { kind = 'fact' } = given;
  check(isOneOf(MEMORY_KINDS, kind), 'Memory kind is invalid.');
  return { method: 'POST', path: memoryRoutes.memories.path(), body: { content, kind, ...scopeFields(given) } };
}

export function memoryDecisionRequest(input: unknown): BridgeRequest {
  const { ids, decision } = only(input, ['ids', 'decision'], 'Memory batch decision');
  check(isOneOf(ASSISTANT_MEMORY_BATCH_DECISIONS, decision), 'Memory decision is invalid.');
  const isBatch =
    Array.isArray(ids) &&
    ids.length > 0 &&
    ids.length <= MEMORY_BATCH_DECISION_MAX &&
    new Set(ids).size === ids.length &&
    ids.every(id => matches(MEMORY_ID, id));
  check(isBatch, `Provide 1-${MEMORY_BATCH_DECISION_MAX} distinct memory ids.`);
  return { method: 'POST', path: memoryRoutes.decide.path(), body: { ids, decision } };
}

export function memorySettingsRequest(input: unknown): BridgeRequest {
  const body = only(input, ['recallEnabled', 'autoCandidatesEnabled'], 'Memory settings');
  const values = Object.values(body);
  check(values.length > 0 && values.every(one => typeof one === 'boolean'), 'Memory settings are invalid.');
  return { method: 'PUT', path: memoryRoutes.settings.path(), body };
}

export function groundingRequest(input: unknown): BridgeRequest {
  const { memoryIds = [], chunkIds = [] } = only(input, ['memoryIds', 'chunkIds'], 'Grounding resolve');
  const isListOf = (form: RegExp, ids: unknown) =>
    Array.isArray(ids) && ids.length <= 64 && ids.every(id => matches(form, id));
  check(isListOf(MEMORY_ID, memoryIds) && isListOf(KNOWLEDGE_CHUNK_ID, chunkIds), 'Grounding ids are invalid.');
  return { method: 'POST', path: memoryRoutes.grounding.path(), body: { memoryIds, chunkIds } };
}

export function personalTaskRequest(personalTaskId: unknown): BridgeRequest {
  check(matches(PERSONAL_TASK_ID, personalTaskId), 'Personal task id is invalid.');
  return { method: 'GET', path: personalAgentRoutes.task.path({ personalTaskId }) };
}

export function personalTaskUpdateRequest(id: unknown, input: unknown): BridgeRequest {
  const { path } = personalTaskRequest(id);
  const { expectedRevision, disposition } = only(input, ['expectedRevision', 'disposition'], 'Personal task');
  const body = { expectedRevision: revision(expectedRevision), disposition };
  check(isOneOf(['tracking', 'closed', 'archived'], disposition), 'Personal task update is invalid.');
  return { method: 'PATCH', path, body };
}

export function profileUpdateRequest(input: unknown): BridgeRequest {
  const { expectedRevision, name, lifecycle } = only(
    input,
    ['expectedRevision', 'name', 'lifecycle'],
    'Personal Agent',
  );
  const isLifecycle = lifecycle === undefined || isOneOf(['enabled', 'paused', 'archived'], lifecycle);
  const body = { expectedRevision: revision(expectedRevision), name: text(name, 80, 'Agent name'), lifecycle };
  check(isLifecycle && (body.name ?? lifecycle) !== undefined, 'Profile update is invalid.');
  return { method: 'PATCH', path: personalAgentRoutes.profile.path(), body: present(body) };
}

const isSensitivity = (value: unknown) => value === undefined || isOneOf(MEMORY_SENSITIVITIES, value);

export function personalMemoryRequest(input: unknown): BridgeRequest {
  const given = only(input, ['content', 'kind', 'scope', 'sensitivity'], 'Personal memory');
  const { kind, scope, sensitivity } = given;
  const isKind = kind === undefined || isOneOf(MEMORY_KINDS, kind);
  check(
    isKind && [undefined, 'user'].includes(scope as 'user') && isSensitivity(sensitivity),
    'Personal memory is invalid.',
  );
  const content = neededText(given['content'], MEMORY_CONTENT_MAX, 'Memory content');
  return { method: 'POST', path: personalAgentRoutes.memories.path(), body: { ...given, content } };
}

export function personalMemoryEditRequest(personalMemoryId: unknown, input: unknown): BridgeRequest {
  check(matches(MEMORY_ID, personalMemoryId), 'Memory id is invalid.');
  const given = only(input, ['expectedRevision', 'content', 'sensitivity'], 'Memory edit');
  const { expectedRevision, sensitivity } = given;
  const content = text(given['content'], MEMORY_CONTENT_MAX, 'Memory content');
  const body = { expectedRevision: revision(expectedRevision), content, sensitivity };
  check(isSensitivity(sensitivity) && (content ?? sensitivity) !== undefined, 'Memory edit is invalid.');
  return { method: 'PATCH', path: personalAgentRoutes.memory.path({ personalMemoryId }), body: present(body) };
}

export function knowledgeSettingsRequest(input: unknown): BridgeRequest {
  const { sourceKinds } = only(input, ['sourceKinds'], 'Knowledge settings');
  const kinds = isRecord(sourceKinds) ? Object.entries(sourceKinds) : [];
  const isWhole =
    kinds.length > 0 && kinds.every(([kind, on]) => isOneOf(KNOWLEDGE_SOURCE_KINDS, kind) && typeof on === 'boolean');
  check(isWhole, 'Knowledge settings are invalid.', 'knowledge_settings_invalid');
  return { method: 'PUT', path: knowledgeRoutes.settings.path(), body: { sourceKinds } };
}

const SIZE_CODE = 'knowledge_source_size_invalid';

export function knowledgeTextRequest(input: unknown): BridgeRequest {
  const keys = ['title', 'content', 'mediaType', ...SCOPE_KEYS, 'idempotencyKey'];
  const given = only(input, keys, 'Knowledge source');
  const { content, mediaType = 'text/plain', idempotencyKey } = given;
  const typeCode = 'knowledge_source_type_unsupported';
  check(isOneOf(KNOWLEDGE_TEXT_TYPES, mediaType), 'Knowledge source type is not supported.', typeCode, 415);
  const size = typeof content === 'string' ? byteLength(content) : 0;
  const words = 'Knowledge source must be between 1 byte and 2 MiB of text.';
  check(size > 0 && size <= KNOWLEDGE_TEXT_MAX_BYTES, words, SIZE_CODE, 413);
  const title = text(given['title'], 200, 'Title');
  const key = text(idempotencyKey, 512, 'Idempotency key');
  const body = present({ title, content, mediaType, ...scopeFields(given), idempotencyKey: key });
  return { method: 'POST', path: knowledgeRoutes.sources.path(), body };
}

export function knowledgeFileBody(input: unknown): BridgeRequest {
  const keys = ['fileName', 'mediaType', 'contentBase64', 'title', 'idempotencyKey'];
  const given = only(input, keys, 'Knowledge file');
  const fileName = neededText(given['fileName'], 255, 'File name');
  check(!CONTROL.test(fileName), 'File name is invalid.');
  const { contentBase64 } = given;
  const isContent = typeof contentBase64 === 'string' && contentBase64 !== '' && isBase64(contentBase64);
  check(isContent, 'File content is invalid.');
  check(
    base64ByteLength(contentBase64) <= KNOWLEDGE_INLINE_MAX_BYTES,
    'Files above 8 MiB go through the attachment upload.',
    SIZE_CODE,
    413,
  );
  return post(knowledgeRoutes.sources.path(), {
    fileName,
    contentBase64,
    mediaType: text(given['mediaType'], 200, 'Media type'),
    title: text(given['title'], 200, 'Title'),
    idempotencyKey: text(given['idempotencyKey'], 512, 'Idempotency key'),
  });
}

export function knowledgeAttachmentBody(input: unknown): BridgeRequest {
  const { attachmentId, title } = only(input, ['attachmentId', 'title'], 'Knowledge attachment');
  check(matches(ATTACHMENT_ID, attachmentId), 'Attachment id is invalid.');
  return post(knowledgeRoutes.attachments.path(), { attachmentId, title: text(title, 200, 'Title') });
}

export function knowledgeUrlBody(input: unknown): BridgeRequest {
  const given = only(input, ['url', 'title'], 'Knowledge URL');
  const url = neededText(given['url'], 2_048, 'URL');
  check(/^https?:\/\/\S+$/i.test(url), 'URL is invalid.');
  return post(knowledgeRoutes.urls.path(), { url, title: text(given['title'], 200, 'Title') });
}

export function knowledgeReadQuery(input: unknown): BridgeRequest {
  const keys = ['chunkId', 'afterChunkId', 'filePath', 'maxTokens', 'language'];
  const { chunkId, afterChunkId, filePath, maxTokens, language } = only(input, keys, 'Knowledge read query');
  for (const id of [chunkId, afterChunkId]) {
    check(id === undefined || matches(KNOWLEDGE_CHUNK_ID, id), 'Knowledge chunk id is invalid.');
  }
  const isPath = typeof filePath === 'string' && /^.{1,1024}$/s.test(filePath) && !CONTROL.test(filePath);
  check(filePath === undefined || isPath, 'Note path is invalid.');
  check(language === undefined || isOneOf(['zh', 'en'], language), 'Language is invalid.');
  const tokens = boundedInteger(maxTokens, 200, 3_000, 'Max tokens');
  const query = { chunkId, afterChunkId, filePath, maxTokens: tokens, language };
  return { method: 'GET', path: withQuery(knowledgeRoutes.read.path(), query) };
}

export function knowledgeGraphQuery(input: unknown): BridgeRequest {
  const given = only(input, ['focus', 'depth', 'limit'], 'Knowledge graph query');
  const focus = neededText(given['focus'], 1_300, 'Focus');
  check(GRAPH_FOCUS.test(focus) && !CONTROL.test(focus), 'Focus is invalid.');
  const depth = boundedInteger(given['depth'], 1, 2, 'Depth');
  const limit = boundedInteger(given['limit'], 1, 200, 'Limit');
  return { method: 'GET', path: withQuery('/v1/knowledge-graph/neighborhood', { focus, depth, limit }) };
}
