/** What connectors offer that are nowhere: those of made-up people, and of the made-up directory. */
import { createHash } from 'node:crypto';
import type { McpSideEffectClass } from '../../../core-contracts/mcp/values.ts';
import type { Listed } from '../../connectors/wishes.ts';

const tools = (...rows: [string, string, string, McpSideEffectClass][]) =>
  rows.map(([name, title, description, sideEffectClass]) => ({ name, title, description, sideEffectClass }));

const BY_SERVER: Readonly<Record<string, Listed['tools']>> = {
  calendar: tools(
    ['list_events', 'See appointments', 'Title, time and place', 'read'],
    ['find_free_time', 'Find free time', 'For you and the people you name', 'read'],
    ['add_event', 'Add an appointment', 'In your own calendar', 'write'],
    ['invite', 'Invite people', 'They get an e-mail', 'external'],
    ['delete_event', 'Delete an appointment', 'It can’t be brought back', 'destructive'],
  ),
  'club-archive': tools(
    ['search', 'Search the archive', 'By words, year or person', 'read'],
    ['open', 'Open a document', 'Its text and pictures', 'read'],
    ['add_note', 'Add a note', 'Beside a document', 'local_write'],
  ),
  bookkeeping: tools(
    ['list_invoices', 'See invoices', 'Number, sum and date', 'read'],
    ['send_invoice', 'Send an invoice', 'By e-mail to the customer', 'external'],
  ),
};
const OTHERS = tools(
  ['search', 'Search', 'Finds what fits your words', 'read'],
  ['read', 'Read', 'Opens one of the results', 'read'],
  ['write', 'Write', 'Changes or adds an entry', 'write'],
);

const DAY = { name: 'day', description: 'Such as “tomorrow”', required: true };
const PLAN = { name: 'plan_day', description: 'Plans a day around your appointments', arguments: [DAY] };

export const playedBy = (serverId: string): { isPlayed: true; listed: Listed } => ({
  isPlayed: true,
  listed: {
    tools: BY_SERVER[serverId] ?? OTHERS,
    prompts: serverId === 'calendar' ? [PLAN] : [],
    protocolVersion: '2025-06-18',
  },
});
export const sha256 = (value: unknown): string =>
  createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex');
