/** Calls connectors with the credentials that the host lends, which lie in memory alone. */
import https from 'node:https';
import { MCP_OAUTH_HOST_REQUEST_KIND, SECRET_GRANT_METHOD } from '../../../core-contracts/mcp/grants.ts';
import { MCP_KERNEL_STATE_PATH } from '../../../core-contracts/runner/relay.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { coreOf } from '../core.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';

interface Grant {
  value: string;
  endsAt: number;
  uses: number;
}
const lent = new Map<string, Grant>();
/** With the session under which they were lent. */
export const forgetLent = (): void => lent.clear();

export const connectorMethods: Subject = () => ({
  [SECRET_GRANT_METHOD]({ credentialRef, value, ttlMs, maxUses }) {
    if (typeof credentialRef !== 'string' || typeof value !== 'string') throw new Refusal('secret_grant_invalid');
    lent.set(credentialRef, { value, endsAt: Date.now() + Number(ttlMs), uses: Number(maxUses) });
    return { granted: true };
  },
});

function tokenOf(serverId: string): { credentialRef: string; value: string } | null {
  const found = [...lent].findLast(([ref]) => ref.startsWith(`cred:keychain:mcp.${serverId}.oauth.`));
  if (!found || found[1].endsAt < Date.now() || found[1].uses-- <= 0) return null;
  return { credentialRef: found[0], value: found[1].value };
}

export interface ConnectorWish {
  serverId: string;
  url: string;
  /** Where its name leads. */
  port: number;
  ca: string;
  chinese: boolean;
}

function call({ url, port, ca }: ConnectorWish, token: string): Promise<{ status: number; text: string }> {
  const { hostname, host, pathname } = new URL(url);
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'list_notes' } });
  return new Promise((resolve, reject) => {
    const headers = { host, authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    const at = { host: '127.0.0.1', port, ca, servername: hostname, path: pathname, agent: false };
    const sent = https.request({ ...at, method: 'POST', headers }, async response => {
      let text = '';
      for await (const part of response) text += part;
      resolve({ status: response.statusCode ?? 0, text });
    });
    sent.on('error', reject).end(body);
  });
}

/** What `/connector` plays: one call, with a new token when the old one is refused. */
export async function useConnector(runner: Runner, wish: ConnectorWish): Promise<string> {
  const say = (en: string, zh: string) => (wish.chinese ? zh : en);
  const { serverId } = wish;
  const tell = (status: string, detail: JsonRecord = {}) =>
    coreOf(runner)('POST', MCP_KERNEL_STATE_PATH, { op: 'state', serverId, status, detail }).catch(() => {});
  let token = tokenOf(serverId);
  let answer = token && (await call(wish, token.value));
  if (token && answer?.status === 401) {
    const args = { serverId, credentialRef: token.credentialRef };
    const asked = { requestId: `connector_${hex(16)}`, kind: MCP_OAUTH_HOST_REQUEST_KIND, args };
    const told = await runner.ask('host.request', asked, 60_000);
    const result = isRecord(told) && isRecord(told['result']) ? told['result'] : {};
    token = result['refreshed'] === true ? tokenOf(serverId) : null;
    answer = token && (await call(wish, token.value));
  }
  if (answer?.status !== 200) {
    await tell('needs_auth', { reason: 'oauth_required' });
    return say('The connector wants you to sign in first.', '这个连接器要求你先登录。');
  }
  await tell('ready');
  const told = /"text":"([^"]*)"/.exec(answer.text)?.[1] ?? '';
  return `${say('The connector says:', '连接器显示：')} ${told}`;
}
