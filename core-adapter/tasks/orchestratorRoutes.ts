/** What a page may ask of the supervisor of a conversation. Anything else is refused before it leaves. */
import { subtaskRoutes } from '../../core-contracts/conversations/routes.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { exact, isRecord, type JsonRecord, type Reader, where } from '../../shared/reading/read.ts';
import { int, like, text } from '../../shared/reading/values.ts';

export const ORCHESTRATOR_CHANNEL = 'orchestrator:request';
export const ORCHESTRATOR_INTERJECT_TEXT_MAX = 16_000;
const PATH_MAX = 1_200;

const id = like(ID_FORMS.runId);
const interjection = exact({
  text: where(text(ORCHESTRATOR_INTERJECT_TEXT_MAX), words => words.trim() !== ''),
  clientMessageId: id,
});
const stop = exact({ expectedRevision: int(1), idempotencyKey: id });

export interface OrchestratorRequest {
  method: 'GET' | 'POST';
  path: string;
  body?: JsonRecord;
}

const { interject, interjections, wakes, peek, subtask, stop: stopRoute } = subtaskRoutes;
const ROWS = [
  { route: interject, method: 'POST', body: interjection as Reader<JsonRecord>, query: [] },
  { route: interjections, method: 'GET', body: null, query: ['limit'] },
  { route: wakes, method: 'GET', body: null, query: ['limit'] },
  { route: peek, method: 'GET', body: null, query: ['detail'] },
  { route: stopRoute, method: 'POST', body: stop as Reader<JsonRecord>, query: [] },
  { route: subtask, method: 'GET', body: null, query: [] },
] as const;

const refuse = (reason: 'path_not_allowed' | 'method_not_allowed' | 'query_invalid' | 'body_invalid'): never => {
  throw new Error(`orchestrator_${reason}`);
};

/** Throws the code of a refusal. */
export function normalizeOrchestratorRequest(path: unknown, init: unknown = {}): OrchestratorRequest {
  const { method: wanted = 'GET', body } = isRecord(init) ? init : {};
  if (typeof path !== 'string' || path.length > PATH_MAX) return refuse('path_not_allowed');
  const [bare = ''] = path.split('?', 1);
  // The look at a subtask always has a query.
  const found = ROWS.find(({ route }) => route.accepts(route === peek ? `${bare}?detail=brief` : bare));
  if (!found) return refuse('path_not_allowed');
  const { route, method, body: read, query } = found;
  if (String(wanted).toUpperCase() !== method) return refuse('method_not_allowed');
  const hasBody = (body ?? null) !== null;
  if (query.length > 0 && hasBody) return refuse('body_invalid');
  const values = route.read(path.replace(/\?$/, ''));
  const target = values && route.pathOrNull(values as never);
  if (!target) return refuse('query_invalid');
  if (!read) return hasBody ? refuse('body_invalid') : { method, path: target };
  const sent = read(body);
  return sent ? { method, path: target, body: sent } : refuse('body_invalid');
}

/** Of a conversation; null for an id of another form. */
export const orchestratorInterjectPath = (conversationId: string): string | null =>
  interject.pathOrNull({ conversationId });
export const orchestratorInterjectionsPath = (conversationId: string): string | null =>
  interjections.pathOrNull({ conversationId });
export const orchestratorSubtaskPath = (subtaskId: string): string | null => subtask.pathOrNull({ subtaskId });
export const orchestratorSubtaskStopPath = (subtaskId: string): string | null => stopRoute.pathOrNull({ subtaskId });
/** A short look: the steps that it has taken, or what it reports. */
export const orchestratorPeekPath = (subtaskId: string, detail: 'brief' | 'steps' | 'report'): string | null =>
  peek.pathOrNull({ subtaskId, detail });
/** Why the supervisor went on by itself. */
export const orchestratorWakesPath = (conversationId: string): string | null =>
  wakes.pathOrNull({ conversationId, limit: 20 });
