/**
 * The rules of a project: what a page asks for, the request that this becomes, and Core's three answers.
 * `RULE_ENTRY_CHARS`, `location` and `skipped` are assumed.
 */

import { workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { projectRuleRoutes } from '../../core-contracts/projects/routes.ts';
import type { Method } from '../../core-contracts/routes.ts';
import {
  isRecord,
  type JsonRecord,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
} from '../../shared/reading/read.ts';
import { bool, count, digest, like, oneOf, text } from '../../shared/reading/values.ts';

export const RULE_ENTRY_CHARS = 4_000;

export type ProjectRulesOperation =
  | { op: 'rules' | 'preview' | 'entries' | 'addAgentsImport'; projectId: string }
  | { op: 'addEntry'; projectId: string; text: string }
  | { op: 'editEntry'; projectId: string; entrySha256: string; text: string }
  | { op: 'deleteEntry'; projectId: string; entrySha256: string };

interface Row {
  method: Method;
  route: keyof typeof projectRuleRoutes;
  /** Besides `op` and `projectId`. */
  keys?: readonly string[];
}
const OPERATIONS: Readonly<Record<ProjectRulesOperation['op'], Row>> = {
  rules: { method: 'GET', route: 'rules' },
  preview: { method: 'GET', route: 'preview' },
  entries: { method: 'GET', route: 'memory' },
  addEntry: { method: 'POST', route: 'memory', keys: ['text'] },
  editEntry: { method: 'PATCH', route: 'entry', keys: ['entrySha256', 'text'] },
  deleteEntry: { method: 'DELETE', route: 'entry', keys: ['entrySha256'] },
  addAgentsImport: { method: 'POST', route: 'claudeAgentsImport' },
};

/** Without white space at its ends. */
const entryText = to(text(), value => text(RULE_ENTRY_CHARS)(value.trim()));

export interface ProjectRulesRequest {
  method: Method;
  path: string;
  body?: JsonRecord;
}

/** Throws `project_rules_request_invalid` or `rule_entry_invalid`. */
export function projectRulesRequest(operation: unknown): ProjectRulesRequest {
  const refused = () => new Error('project_rules_request_invalid');
  if (!isRecord(operation)) throw refused();
  const op = own(operation, 'op');
  if (typeof op !== 'string' || !Object.hasOwn(OPERATIONS, op)) throw refused();
  const { method, route, keys = [] } = OPERATIONS[op as ProjectRulesOperation['op']];
  const expected = ['op', 'projectId', ...keys];
  const given = Object.keys(operation);
  if (given.length !== expected.length || !expected.every(key => Object.hasOwn(operation, key))) throw refused();
  const projectId = workspaceProjectId(operation['projectId']);
  const ruleEntry = keys.includes('entrySha256') ? digest(operation['entrySha256']) : '';
  if (!projectId || ruleEntry === undefined) throw refused();
  const path = projectRuleRoutes[route].pathOrNull({ projectId, ruleEntry });
  if (path === null) throw refused();
  if (!keys.includes('text')) return { method, path, ...(method === 'POST' && { body: {} }) };
  const words = entryText(operation['text']);
  if (words === undefined) throw new Error('rule_entry_invalid');
  return { method, path, body: { text: words } };
}

/** `device`: the computer of the folder writes them, Core does not. */
const location = oneOf(['cloud', 'device']);
const fileShape = {
  layer: text(512),
  kind: text(120),
  path: text(4_096),
  sha256: digest,
  truncated: bool,
};
const file = record({ ...fileShape, bytes: orNull(count) });
export type ProjectRuleFile = Read<typeof file>;
const skipped = record({ path: text(4_096), reason: orNull(text(512)) });
const listOf = <T>(read: Reader<T>, key: string) => self(holder => readable(read)(own(holder, key)) ?? []);
const note = orNull(text(4_096));

const view = record({
  location,
  files: self(rules => (own(rules, 'location') === 'device' ? null : (readable(file)(own(rules, 'files')) ?? []))),
  skipped: listOf(skipped, 'skipped'),
  claudeMdWithoutAgentsImport: orNull(bool),
  mirrorEntries: self(rules => {
    const mirror = own(rules, 'mirror');
    return (isRecord(mirror) ? count(own(mirror, 'entries')) : null) ?? null;
  }),
  note,
});
export type ProjectRulesView = Read<typeof view>;

const preview = record({
  location,
  text: orNull(text(undefined, 0)),
  sha256: orNull(digest),
  parts: listOf(record({ ...fileShape, text: text(undefined, 0) }), 'parts'),
  skipped: listOf(skipped, 'skipped'),
  note,
});
export type ProjectRulesPreview = Read<typeof preview>;

const entry = record({
  date: orNull(like(/^\d{4}-\d{2}-\d{2}$/)),
  text: text(),
  sha256: orNull(digest),
});
export type ProjectRuleEntry = Read<typeof entry>;
const entries = record({
  location,
  source: self(answer => (own(answer, 'source') === 'mirror' ? ('mirror' as const) : ('file' as const))),
  path: orNull(text(4_096)),
  entries: readable(entry),
});
export type ProjectRuleEntries = Read<typeof entries>;

const under =
  <T>(key: string, read: Reader<T>) =>
  (payload: unknown): T | null =>
    isRecord(payload) ? (read(own(payload, key)) ?? null) : null;

export const readProjectRulesView = under('rules', view);
export const readProjectRulesPreview = under('preview', preview);
export const readProjectRuleEntries = orNull(entries);
