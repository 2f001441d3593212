/**
 * Opens the page on which a person signs in to a connector of the cloud. The address comes from Core and stays here: a page
 * names only the sign-in, so it can never have an address of its own opened.
 */
import { mcpOAuthFlowId } from '../../core-contracts/mcp/forms.ts';
import { own } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';

const MAX_FLOWS = 32;
const HOST = /^[A-Za-z0-9.-]+(?::\d{1,5})?$/;

export type OpenedAuthorization = { ok: true } | { ok: false; code: string };

/** Whether it may be opened: over `https`, without a name or password in it, and just where the person was told. */
export function mcpOAuthAuthorizationUrlAllowed(address: unknown, expectedHost: unknown): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') return false;
  return typeof expectedHost === 'string' && HOST.test(expectedHost) && url.host === expectedHost;
}

export function createMcpOAuthAuthorizationOpener({
  openExternal,
  now = Date.now,
}: {
  openExternal(url: string): Promise<unknown>;
  now?(): number;
}) {
  const flows = new Map<string, { url: string; host: string; expiresAt: number }>();
  const isOver = ({ expiresAt }: { expiresAt: number }) => expiresAt <= now();

  return {
    /** Takes Core's answer to the start of a sign-in. */
    remember(payload: unknown): void {
      const start = object(own(object(payload) ?? {}, 'start')) ?? {};
      const host = own(object(own(start, 'display')) ?? {}, 'authorizationHost');
      const { flowId: id, authorizationUrl: url, expiresAt: end } = start;
      const flowId = mcpOAuthFlowId(id);
      const expiresAt = typeof end === 'string' ? Date.parse(end) : Number.NaN;
      if (flowId === undefined || Number.isNaN(expiresAt) || !mcpOAuthAuthorizationUrlAllowed(url, host)) return;
      for (const [known, flow] of flows) if (isOver(flow)) flows.delete(known);
      const [oldest] = flows.keys();
      if (oldest !== undefined && flows.size >= MAX_FLOWS && !flows.has(flowId)) flows.delete(oldest);
      flows.set(flowId, { url: url as string, host: host as string, expiresAt });
    },

    /** May be asked again until the sign-in is over: people close pages. */
    async open(flowId: string): Promise<OpenedAuthorization> {
      const flow = flows.get(flowId);
      if (!flow) return { ok: false, code: 'oauth_flow_unknown' };
      if (isOver(flow)) {
        flows.delete(flowId);
        return { ok: false, code: 'oauth_flow_expired' };
      }
      if (!mcpOAuthAuthorizationUrlAllowed(flow.url, flow.host)) return { ok: false, code: 'network_forbidden' };
      try {
        await openExternal(new URL(flow.url).href);
        return { ok: true };
      } catch {
        return { ok: false, code: 'open_failed' };
      }
    },

    forget(flowId: unknown): void {
      if (typeof flowId === 'string') flows.delete(flowId);
    },
  };
}
