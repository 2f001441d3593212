import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CORE_ENGINE_POLICIES, CORE_ENGINE_POLICY_BY_ID } from './engines.ts';
import { MCP_ENDPOINT_IDS, MCP_ENDPOINT_REGISTRY } from './mcpEndpoints.ts';
import { registryEngineEntry, stubOperation } from './operations.ts';
import { ALL_PRODUCT_FORMS, advancedOnlyVisibility } from './productForms.ts';
import { envelopeSchema } from './schemas.ts';
import { SKILL_IDS } from './skills.ts';
import { coreTool, gitTool, sshTool, TOOL_IDS } from './tools.ts';
import { RecoveryActionId, TRIGGERS, TriggerId } from './triggers.ts';

test('rows with shared defaults', () => {
  const ids = ['tool.gh.pr_create', 'tool.ghost', 'tool.git.log'];
  assert.deepStrictEqual(
    ids.map(id => gitTool(id, 'n', 'd').domain),
    ['github_cli', 'git', 'git'],
  );
  assert.deepStrictEqual(sshTool('t', 'n', 'd', { errorCodes: [] }).errorCodes, []);
  const given = { operationId: 'o', displayName: 'n', domain: 'd', successKind: 's', requiredCapabilities: [] };
  const operation = stubOperation(given);
  assert.deepStrictEqual(
    [operation.risk, operation.eligibleNodeKinds, operation.forbiddenFallbacks, operation.availabilityState],
    ['low', ['cloud_runtime', 'web_workbench', 'desktop'], ['prose_only_artifact_claim'], 'stub'],
  );
  assert.deepStrictEqual(stubOperation({ ...given, forbiddenFallbacks: [] }).forbiddenFallbacks, []);
  const { notes, productVisibility } = registryEngineEntry('engine.x', 'X', 'partial');
  assert.deepStrictEqual([notes.includes("'engine.x'"), productVisibility.length], [true, 15]);
  const schema = envelopeSchema('t', { requestId: { type: 'number' } }, ['requestId']) as Record<string, unknown>;
  assert.deepStrictEqual(schema['required'], ['requestId']);
  assert.deepStrictEqual((schema['properties'] as Record<string, unknown>)['requestId'], { type: 'number' });
  const tool = coreTool({
    toolId: 't',
    displayName: 'n',
    domain: 'x',
    permissionClass: 'p',
    eligibleNodeKinds: [],
    description: 'd',
    boundCapabilities: [],
    boundEngines: [],
  });
  assert.equal(tool.inputSchema['title'], 'Vesk Core x tool input');
});

test('tables that fit together', () => {
  assert.deepStrictEqual(
    [CORE_ENGINE_POLICIES.length, CORE_ENGINE_POLICY_BY_ID.get('claude_code')?.role],
    [5, 'engineering_agent'],
  );
  assert.equal(CORE_ENGINE_POLICY_BY_ID.get('constructor'), undefined);
  assert.ok(
    TRIGGERS.length === 13 && TRIGGERS.every(row => TriggerId(row.id) && RecoveryActionId(row.defaultRecoveryAction)),
  );
  assert.equal(new Set(TRIGGERS.map(row => row.defaultRecoveryAction)).size, 13);
  assert.deepStrictEqual(
    [TriggerId('MODEL_503'), TRIGGERS.filter(row => row.requiresUserInput).length],
    [undefined, 1],
  );
  assert.deepStrictEqual(MCP_ENDPOINT_IDS, [
    'mcp.github_enterprise',
    'mcp.google_drive_enterprise',
    'mcp.local_filesystem_personal',
    'mcp.notion_personal',
    'mcp.slack_enterprise',
  ]);
  assert.equal('authScope' in MCP_ENDPOINT_REGISTRY.get('mcp.local_filesystem_personal')!, false);
  const exposed = [...MCP_ENDPOINT_REGISTRY.values()].flatMap(row => row.exposedTools.map(({ toolId }) => toolId));
  assert.ok(exposed.length === 6 && exposed.every(id => TOOL_IDS.includes(id)));
  assert.deepStrictEqual(
    [SKILL_IDS, ALL_PRODUCT_FORMS.length, advancedOnlyVisibility[7]],
    [[], 15, { productForm: 'veskbrell_web', visibility: 'advanced_only' }],
  );
});
