/** How Core gets to a connector: by itself in the cloud, and through the Runner of the computer on which it runs. */
import { routes } from '../../../core-contracts/routes.ts';
import { MCP_KERNEL_STATE_PATH, MCP_SERVER_SNAPSHOT_PATH } from '../../../core-contracts/runner/relay.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Answered, Question } from '../../connectors/client.ts';
import { CONNECTOR_URL } from '../../connectors/connectorSite.ts';
import { ConnectorFailure } from '../../connectors/failure.ts';
import { askOf, type ConnectorAnswer, type ConnectorWish, failedWith, type Listed } from '../../connectors/wishes.ts';
import type { Core } from '../core.ts';
import { AGENT_RUN_CAPABILITY, GOES_ON, nodeIdOf } from '../runner/agentRuns.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import type { Connector } from './connectors.ts';

/** A computer that is there takes its work at once. */
const TAKEN_WITHIN_MS = 10_000;

export interface Reached {
  runId?: string;
  /** Hears what the connector wants to know of the person; the answer goes to `questions`. */
  ask?(question: Question): void;
  signal?: AbortSignal;
}

export async function reach(
  core: Core,
  connector: Connector,
  wish: ConnectorWish,
  { runId = hex('connector_use'), ask, signal }: Reached = {},
): Promise<ConnectorAnswer> {
  const isHere = connector.config.executionSite.kind === 'cloud_isolated';
  const { questions } = core.connectors;
  const answer = await (isHere ? fromCloud() : fromComputer());
  questions.delete(runId);
  if (wish.kind === 'call') core.connectors.note(connector, eventOf(wish.tool, runId, answer, isHere));
  return answer;

  async function fromCloud(): Promise<ConnectorAnswer> {
    const { url, transport } = connector.config;
    const place = { url: String(url), isLegacy: transport === 'legacy_sse', headers: {} };
    const asked = (question: Question) =>
      new Promise<Answered>(resolve => {
        questions.set(runId, answer => resolve(answer as unknown as Answered));
        ask?.(question);
      });
    const told = await askOf(place, wish, { ...(ask && { ask: asked }), ...(signal && { signal }) }).catch(failedWith);
    if (told.listed) core.connectors.list(connector, told.listed);
    hear(core, connector, told.state?.status ?? 'ready', told.state?.detail);
    return told;
  }

  async function fromComputer(): Promise<ConnectorAnswer> {
    const { deviceTasks, connectorSite: site, clock } = core;
    const { executionSite, url } = connector.config;
    const device = core.devices
      .of(connector.userId)
      .find(({ deviceId }) => 'deviceId' in executionSite && nodeIdOf(deviceId) === executionSite.deviceId);
    const away = () => {
      const failed = failedWith(new ConnectorFailure('unreachable', 'computer_away'));
      hear(core, connector, failed.state!.status, failed.state!.detail);
      return failed;
    };
    if (!device) return away();
    const handOut = (args: JsonRecord) =>
      deviceTasks.handOut({ deviceId: device.deviceId, capability: AGENT_RUN_CAPABILITY, arguments: args });
    const at = site && url === CONNECTOR_URL ? { port: site.port, ca: site.ca } : null;
    const { taskId } = handOut({ runId, connector: { config: connector.config, wish, ...(at && { at }) } });
    deviceTasks.onProgress(taskId, ({ question }) => {
      if (isRecord(question)) ask?.(question as unknown as Question);
    });
    questions.set(runId, answer => void handOut({ [GOES_ON]: runId, answer: JSON.stringify(answer) }));
    signal?.addEventListener('abort', () => void handOut({ [GOES_ON]: runId, stops: true }));
    void pause(clock, TAKEN_WITHIN_MS).then(() => {
      const work = deviceTasks.get(taskId);
      if (work?.task.lifecycle === 'queued') deviceTasks.fail(work, 'computer_away');
    });
    const { task, evidence } = await deviceTasks.settled(taskId);
    return task.lifecycle === 'failed' ? away() : (evidence as ConnectorAnswer);
  }
}

const eventOf = (tool: string, runId: string, answer: ConnectorAnswer, isHere: boolean): JsonRecord => {
  const { outcome, jsonRpcErrorCode = null, isUnclear = false } = answer;
  return {
    kind: 'call',
    runId,
    toolCallId: hex('agent_tool_call'),
    operation: 'tools/call',
    tool,
    outcome,
    sideEffectOutcome: isUnclear ? 'unknown' : outcome,
    jsonRpcErrorCode,
    autoRetried: false,
    site: isHere ? 'core' : 'runner',
  };
};

/** Finds out what it offers, and how it is. Whoever asks meanwhile waits for the same. */
export function look(core: Core, connector: Connector): Promise<void> {
  const { looks } = core.connectors;
  const { endpointId, isPlayed } = connector;
  if (isPlayed) return Promise.resolve();
  const looking =
    looks.get(endpointId) ?? reach(core, connector, { kind: 'look' }).then(() => void looks.delete(endpointId));
  looks.set(endpointId, looking);
  return looking;
}

function hear({ connectors }: Core, connector: Connector, status: string, detail: JsonRecord = {}) {
  const { oauth } = connector.detail;
  connectors.update(connector, { status, detail: { ...(isRecord(oauth) && { oauth }), ...detail } });
}

const ofRunner = routes('gateway', {
  state: { methods: ['POST'], path: MCP_KERNEL_STATE_PATH as `/${string}` },
  snapshot: { methods: ['POST'], path: MCP_SERVER_SNAPSHOT_PATH as `/${string}` },
});

/** What Runners tell of the connectors on their computers. */
export function connectorReportHandlers(core: Core) {
  const { connectors, devices } = core;
  return serve(ofRunner, devices.signed, {
    state({ account, body }) {
      const connector = connectors.byServer(account, String(body['serverId']));
      const detail = own(body, 'detail');
      if (connector && body['op'] === 'state') {
        hear(core, connector, String(body['status']), isRecord(detail) ? detail : {});
      }
      return ok();
    },
    snapshot({ account, body: { serverId, ...listed } }) {
      const connector = connectors.byServer(account, String(serverId));
      if (!connector) return notFound('server');
      connectors.list(connector, listed as unknown as Listed);
      return ok({ stored: true });
    },
  });
}
