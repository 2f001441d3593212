/** Composed actions: what they are given, and what they answer. */
import { anyObject, closedSchema, describedSchema, filledText, type JsonSchema, listOfObjects } from './schemas.ts';

/** Core names its skills itself; this build knows none of them. */
export const SKILL_IDS: readonly string[] = Object.freeze([]);

export const SKILL_INPUT_SCHEMA: JsonSchema = closedSchema(
  'Vesk Core skill invocation input',
  ['requestId', 'actorId', 'operationId'],
  {
    requestId: describedSchema(filledText, 'Caller-generated idempotency and trace correlation id.'),
    actorId: describedSchema(filledText, 'Authenticated Vesk actor requesting the skill.'),
    tenantId: describedSchema(filledText, 'Optional tenant/account scope for enterprise calls.'),
    operationId: describedSchema(filledText, 'Canonical Vesk operation id the skill claims to solve.'),
    prompt: describedSchema(filledText, 'User or planner instruction to execute.'),
    contextArtifacts: listOfObjects('Artifact receipts or handles available to the skill.'),
    toolReceipts: listOfObjects('Prior tool receipts used as context.'),
    limits: describedSchema(anyObject, 'Budget, time, token, or risk limits supplied by planner.'),
    consentReceiptId: describedSchema(filledText, 'Permission/consent receipt for risky composed actions.'),
  },
);

export const SKILL_OUTPUT_SCHEMA: JsonSchema = closedSchema(
  'Vesk Core skill execution output',
  ['requestId', 'skillId', 'status', 'summary'],
  {
    requestId: filledText,
    skillId: filledText,
    status: { type: 'string', enum: ['completed', 'blocked', 'failed', 'handoff_required'] },
    summary: { type: 'string' },
    artifacts: listOfObjects(),
    toolReceipts: listOfObjects(),
    nextActions: { type: 'array', items: { type: 'string' } },
    error: {
      type: 'object',
      additionalProperties: false,
      required: ['code', 'message'],
      properties: { code: filledText, message: filledText, retryable: { type: 'boolean' } },
    },
    audit: describedSchema(anyObject, 'Audit recorder payload or trace linkage.'),
  },
);
