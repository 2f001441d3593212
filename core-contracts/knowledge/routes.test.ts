import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isCoreKnowledgeMemoryPath, isKnowledgeFoundationPath } from './routes.ts';

const hex = '0123456789abcdef0123456789abcdef';

test('memory and knowledge are open as areas, the rest route by route', () => {
  for (const path of [
    '/v1/memory',
    '/v1/memory?status=active&q=a%20b',
    '/v1/memory/candidates/decide',
    '/v1/knowledge/sources/s%C3%A9',
    `/v1/knowledge-graph/nodes/kg_node_${hex}?x=1`,
    '/v1/personal-agent',
    `/v1/personal-agent/tasks/personal_task_${hex}`,
    '/v1/personal-agent/memories/01234567-89ab-cdef-0123-456789abcdef',
  ]) {
    assert.equal(isCoreKnowledgeMemoryPath(path), true, path);
  }
  for (const path of [
    '/v1/knowledge/../auth/logout-all',
    '/v1/knowledge/%2e%2E/auth/logout-all',
    '/v1/knowledge/%252e%252e/auth/logout-all',
    '/v1/knowledge/a%2f..%2f..%2fauth',
    '/v1/knowledge/%ff',
    '/v1/knowledge\\..\\auth',
    '/v1/knowledge/a#b',
    '/v1/knowledge/a b',
    '/v1/knowledgeable',
    '/v1/memory-export',
    `/v1/knowledge-graph/nodes/kg_node_${hex}/edges`,
    '/v1/personal-agent?x=1',
    '/v1/personal-agents',
    '/v1/auth/sessions',
    null,
  ]) {
    assert.equal(isCoreKnowledgeMemoryPath(path), false, String(path));
  }
});

test('the knowledge panels reach their routes and no others', () => {
  const page = `/v1/wiki/pages/knowledge_source_${hex}`;
  for (const path of [
    '/v1/knowledge-graph/neighborhood?focus=conversation%3Ac1&depth=2&limit=200',
    '/v1/wiki/pages?limit=20',
    `${page}/versions/3`,
    `${page}/diff`,
    `${page}/restore`,
  ]) {
    assert.equal(isKnowledgeFoundationPath(path), true, path);
  }
  for (const path of ['/v1/knowledge-graph/neighborhood', '/v1/wiki/pages/other', `${page}/versions/x`, `${page}/..`]) {
    assert.equal(isKnowledgeFoundationPath(path), false, path);
  }
});
