/** Whether an MCP endpoint is well, and how far what is said of it agrees. */
import { asSent, type Read, type Report, record, rules } from '../../../shared/reading/read.ts';
import { oneOf } from '../../../shared/reading/values.ts';

const MCP_SOURCES = ['contract_registry', 'product_context'] as const;
const MCP_LIFECYCLES = ['catalog', 'active', 'revoked', 'unavailable'] as const;
const MCP_AVAILABILITIES = ['verified', 'partial', 'stub', 'unavailable'] as const;
const MCP_HEALTH_STATUSES = ['healthy', 'degraded', 'unhealthy', 'not_run', 'unavailable', 'revoked'] as const;

const mcpHealthFacts = {
  source: oneOf(MCP_SOURCES),
  lifecycle: oneOf(MCP_LIFECYCLES),
  availability: oneOf(MCP_AVAILABILITIES),
  status: oneOf(MCP_HEALTH_STATUSES),
};
const facts = record(mcpHealthFacts);
export type McpHealthFacts = Read<typeof facts>;

/** Each rule that is broken, by its own reason. */
function checkMcpHealth({ source, lifecycle, availability, status }: McpHealthFacts, report: Report): void {
  const isOfContext = source === 'product_context';
  if ((source === 'contract_registry') !== (lifecycle === 'catalog')) {
    report('MCP source and lifecycle must agree.', 'lifecycle');
  }
  const isOver = lifecycle === 'revoked' || lifecycle === 'unavailable';
  if (
    isOfContext &&
    ((lifecycle === 'active' && availability !== 'verified') || (isOver && availability !== 'unavailable'))
  ) {
    report('Product-context MCP lifecycle and availability must agree.', 'availability');
  }
  if ((lifecycle === 'revoked') !== (status === 'revoked')) {
    report('Revoked MCP lifecycle and health status must agree.', 'status');
  }
  const isAway = lifecycle === 'unavailable' || availability === 'unavailable' || availability === 'stub';
  if (lifecycle !== 'revoked' && isAway !== (status === 'unavailable')) {
    report('Unavailable MCP facts and health status must agree.', 'status');
  }
}

export const McpEndpointHealthV1 = rules(asSent(facts), checkMcpHealth);
