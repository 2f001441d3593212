/** What the made-up connectors can do. */
import { createHash } from 'node:crypto';
import type { McpSideEffectClass } from '../../../core-contracts/mcp/values.ts';

export interface OfferedTool {
  name: string;
  title: string;
  description: string;
  sideEffectClass: McpSideEffectClass;
}

const tools = (...rows: [string, string, string, McpSideEffectClass][]): OfferedTool[] =>
  rows.map(([name, title, description, sideEffectClass]) => ({ name, title, description, sideEffectClass }));

const BY_SERVER: Readonly<Record<string, OfferedTool[]>> = {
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

export const toolsOf = (serverId: string): OfferedTool[] => BY_SERVER[serverId] ?? OTHERS;
export const sha256 = (value: unknown): string =>
  createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex');
