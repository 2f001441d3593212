/** Starts and calls the connectors of this computer, with credentials that the host lends, which lie in memory alone. */
import { homedir } from 'node:os';
import { MCP_OAUTH_HOST_REQUEST_KIND, SECRET_GRANT_METHOD } from '../../../core-contracts/mcp/grants.ts';
import { MCP_KERNEL_STATE_PATH, MCP_SERVER_SNAPSHOT_PATH } from '../../../core-contracts/runner/relay.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Answered, ConnectorPlace, PlayedAt, Question } from '../../connectors/client.ts';
import { ConnectorFailure } from '../../connectors/failure.ts';
import { endPrograms } from '../../connectors/program.ts';
import { askOf, type ConnectorAnswer, type ConnectorWish, failedWith } from '../../connectors/wishes.ts';
import { coreOf } from '../core.ts';
import { foldersOf } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { startedBy } from '../started.ts';

interface Grant {
  value: string;
  endsAt: number;
  uses: number;
}
const lent = new Map<string, Grant>();
/** With the session under which they were lent. */
export const forgetLent = (): void => lent.clear();

/** So long the host may take to hand over what a connector lacks. */
const LENT_WITHIN_MS = 2_000;

export const connectorMethods: Subject = runner => {
  startedBy(runner);
  runner.beforeEnd(endPrograms);
  return {
    [SECRET_GRANT_METHOD]({ credentialRef, value, ttlMs, maxUses }) {
      if (typeof credentialRef !== 'string' || typeof value !== 'string') throw new Refusal('secret_grant_invalid');
      lent.set(credentialRef, { value, endsAt: Date.now() + Number(ttlMs), uses: Number(maxUses) });
      return { granted: true };
    },
    /** Each use starts a program anew, so there is nothing to give up. */
    'mcpSessions.reset': ({ serverId }) => ({ serverId, reset: 0 }),
  };
};

function borrow(ref: string): string | undefined {
  const found = lent.get(ref);
  return found && found.endsAt > Date.now() && found.uses-- > 0 ? found.value : undefined;
}
/** Waits for what the host may be about to hand over. */
async function soon(find: () => string | undefined): Promise<string | undefined> {
  const end = performance.now() + LENT_WITHIN_MS;
  let found = find();
  while (found === undefined && performance.now() < end) {
    await new Promise(wait => setTimeout(wait, 50));
    found = find();
  }
  return found;
}

/** What a person signed in for. */
const signInRefOf = (serverId: string) =>
  [...lent.keys()].findLast(ref => ref.startsWith(`cred:keychain:mcp.${serverId}.oauth.`));

export interface ConnectorUse {
  /** As Core keeps it, with references where credentials belong. */
  config: JsonRecord;
  wish: ConnectorWish;
  at?: PlayedAt;
  ask(question: Question): Promise<Answered>;
  signal: AbortSignal;
}

export async function useConnector(runner: Runner, use: ConnectorUse): Promise<ConnectorAnswer> {
  const { config, wish, ask, signal } = use;
  const serverId = String(config['serverId']);
  const core = coreOf(runner);
  const tell = (status: string, detail: JsonRecord = {}) =>
    core('POST', MCP_KERNEL_STATE_PATH, { op: 'state', serverId, status, detail }).catch(() => {});

  /** Whether there is another token than the one that was refused. */
  async function refreshed(): Promise<boolean> {
    const credentialRef = signInRefOf(serverId);
    // Somebody may have signed in just now.
    if (!credentialRef) return (await soon(() => signInRefOf(serverId))) !== undefined;
    const asked = {
      requestId: `connector_${hex(16)}`,
      kind: MCP_OAUTH_HOST_REQUEST_KIND,
      args: { serverId, credentialRef },
    };
    const told = await runner.ask('host.request', asked, 60_000);
    return isRecord(told) && isRecord(told['result']) && told['result']['refreshed'] === true;
  }

  async function credential(ref: string): Promise<string> {
    let value = borrow(ref);
    if (value === undefined) {
      // The host hands it over once it hears that it lacks.
      await tell('needs_auth', { reason: MISSING });
      value = await soon(() => borrow(ref));
    }
    if (value === undefined) throw new ConnectorFailure('needs_auth', MISSING);
    return value;
  }

  async function placeOf(): Promise<ConnectorPlace> {
    const launch = own(config, 'launch');
    if (!isRecord(launch)) {
      const headers: Record<string, string> = {};
      for (const [name, ref] of entriesOf(config, 'headerRefs')) headers[name] = await credential(String(ref));
      const signIn = signInRefOf(serverId);
      const token = signIn && borrow(signIn);
      return {
        url: String(config['url']),
        isLegacy: config['transport'] === 'legacy_sse',
        headers: { ...(token && { authorization: `Bearer ${token}` }), ...headers },
        ...(use.at && { at: use.at }),
      };
    }
    return {
      launch: {
        command: String(launch['command']),
        args: (launch['args'] as unknown[]).map(String),
        cwd: folderOf(launch['cwd']),
        onStarted: startedBy(runner).note,
        async settings() {
          const env: Record<string, string> = {};
          for (const [name, given] of entriesOf(launch, 'envRefs')) {
            const { kind, value, ref } = given as JsonRecord;
            env[name] = kind === 'credential' ? await credential(String(ref)) : String(value);
          }
          return env;
        },
      },
    };
  }

  /** Where it is told to start, else in the folder of its project. */
  function folderOf(cwd: unknown): string {
    if (typeof cwd === 'string') return cwd.replace(/^~(?=\/|$)/, homedir());
    const scope = own(config, 'scope');
    const projectId = isRecord(scope) ? own(scope, 'projectId') : undefined;
    const folders = foldersOf(runner).all();
    const found = folders.find(one => projectId && one.workspaceBinding?.['projectId'] === projectId);
    return found ? found.path : homedir();
  }

  const once = async () => askOf(await placeOf(), wish, { ask, signal });
  try {
    const answer = await once().catch(async error => {
      if (!(error instanceof ConnectorFailure) || error.detail.httpStatus !== 401 || !(await refreshed())) throw error;
      return once();
    });
    if (answer.listed) await core('POST', MCP_SERVER_SNAPSHOT_PATH, { serverId, ...answer.listed });
    await tell('ready');
    return answer;
  } catch (error) {
    const failed = failedWith(error);
    if (failed.state) await tell(failed.state.status, failed.state.detail);
    return failed;
  }
}

const MISSING = 'keychain_credential_missing';
const entriesOf = (holder: JsonRecord, key: string) => {
  const value = own(holder, key);
  return Object.entries(isRecord(value) ? value : {});
};
