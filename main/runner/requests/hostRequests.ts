/**
 * Answers the Runner's `host.request`. What belongs to services further up is answered by them: they join with `serve`.
 * An answer belongs to the connection that asked, and is worth nothing to the next one.
 */

import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import {
  type HostRequestOf,
  type HostResponseCode,
  type HostResponseV1,
  hostRequestIdOf,
  sanitizeHostRequest,
} from '../../../core-contracts/runner/hostRequest.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { count, like } from '../../../shared/reading/values.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';
import { type BindingReattachOptions, createBindingReattach, shortRoot } from './bindingReattach.ts';

/** Gets the request as it came, and reads it itself. Null when it can't be answered. */
export type HostRequestAnswer = (
  params: unknown,
  connection: RunnerConnection,
) => Promise<HostResponseV1 | null> | HostResponseV1 | null;

export interface HostRequestsOptions extends Omit<BindingReattachOptions, 'link'> {
  link: Pick<RunnerLink, 'current'>;
  healthTimeoutMs: number;
  isStopping(): boolean;
  /** Whether a window could show a file. */
  rendererAvailable?(): boolean;
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'info' | 'warn'>;
}

/** The in-app browser's ids are longer. */
const browserRequestId = like(/^[A-Za-z0-9_.:@-]{1,512}$/);

export function createHostRequests(options: HostRequestsOptions) {
  const { link, records, ownerKey, emit, isStopping, log } = options;
  const served = new Map<string, HostRequestAnswer>();
  const brought: (() => readonly string[])[] = [];
  let others: HostRequestAnswer | null = null;
  const startBindingReattach = createBindingReattach({ ...options, link });
  const isCurrent = (connection: RunnerConnection) => !connection.rpc.closed && link.current() === connection;

  const refuse = (requestId: string, code: HostResponseCode): HostResponseV1 => ({ requestId, ok: false, code });
  const refuseIfNamed = (params: unknown, code: HostResponseCode) => {
    const requestId = hostRequestIdOf(params);
    return requestId === null ? null : refuse(requestId, code);
  };

  /** What is answered in the place of a service that is not there. */
  const missing: Readonly<Record<string, HostRequestAnswer>> = {
    'browser.action'(params) {
      const requestId = isRecord(params) ? browserRequestId(own(params, 'requestId')) : undefined;
      return requestId === undefined ? null : refuse(requestId, 'app_invalid_input');
    },
    'mcp.oauthRefresh': params => refuseIfNamed(params, 'app_source_unavailable'),
    'vpn.openvpn.start': params => refuseIfNamed(params, 'app_source_unavailable'),
    'preview.fileOpenCheck'(params) {
      const requestId = hostRequestIdOf(params);
      return requestId === null
        ? null
        : { requestId, ok: true, result: { checked: false, reason: 'check_unsupported' } };
    },
    'preview.capture'(params) {
      const requestId = hostRequestIdOf(params);
      const result = { captured: false, reason: 'capture_unsupported' };
      return requestId === null ? null : { requestId, ok: true, result };
    },
  };

  /** The window shows it. Nothing of the file is read here, and nothing comes back. */
  function answerPreviewOpen({ requestId, args }: HostRequestOf<'preview.open'>): HostResponseV1 {
    const { rootId, path, line = null } = args;
    const root = shortRoot(rootId);
    const record = records.hostRecord(rootId);
    if (!record || ownerKey() === null || record.ownerKey !== ownerKey()) {
      const reason = record ? 'other_identity' : 'no_local_record';
      log.info(`Local Runner preview.open refused for ${root} (${reason}).`);
      return refuse(requestId, 'app_target_not_owned');
    }
    const { projectId } = record;
    if (!projectId || options.rendererAvailable?.() === false) {
      log.info(`Local Runner preview.open for ${root} not shown (${projectId ? 'no_window' : 'no_project'}).`);
      return { requestId, ok: true, result: { opened: false } };
    }
    emit(LOCAL_RUNNER_EVENT_CHANNELS.openFile, { rootId, projectId, path, line });
    log.info(`Local Runner preview.open shown for ${root}.`);
    return { requestId, ok: true, result: { opened: true } };
  }

  async function answerHostRequest(params: unknown, connection: RunnerConnection): Promise<HostResponseV1 | null> {
    const kind = isRecord(params) ? String(own(params, 'kind')) : '';
    const owner = isStopping() ? undefined : served.get(kind);
    if (owner || Object.hasOwn(missing, kind)) {
      const answer = await (owner ?? missing[kind]!)(params, connection);
      // What took long may have outlived who asked.
      if (answer?.ok && (!isCurrent(connection) || isStopping()))
        return refuse(answer.requestId, 'app_source_unavailable');
      return answer;
    }
    const read = sanitizeHostRequest(params);
    if ('request' in read) {
      const { request } = read;
      if (request.kind === 'binding.reattach') return startBindingReattach(request);
      if (request.kind === 'preview.open') return answerPreviewOpen(request);
    }
    if (others) return others(params, connection);
    return refuseIfNamed(params, 'invalid' in read ? 'app_invalid_input' : 'app_source_unavailable');
  }

  return {
    answerHostRequest,
    /** For a Runner that doesn't wait on the line. */
    async answerHostRequestAsNotification(params: unknown, connection: RunnerConnection): Promise<void> {
      const answer = await answerHostRequest(params, connection).catch(() => null);
      if (!answer || !isCurrent(connection)) return;
      await connection.rpc.request('host.response', answer, { timeoutMs: options.healthTimeoutMs }).catch(() => {});
    },
    /** One service for each kind. The Runner hears at the next connection which further features these bring. */
    serve(kind: string, answer: HostRequestAnswer, features?: () => readonly string[]): void {
      served.set(kind, answer);
      if (features) brought.push(features);
    },
    features: (): string[] => brought.flatMap(features => features()),
    /** Gets all that nobody else answers. */
    serveOthers(answer: HostRequestAnswer): void {
      others = answer;
    },
    /** The person gave the in-app browser back, or ended its work: how many waiting calls go on. Null when nobody was told. */
    async resumeBrowserControl({ runId, resolution }: { runId: unknown; resolution: unknown }): Promise<number | null> {
      const connection = link.current();
      if (!isOpaqueRunnerId(runId) || (resolution !== 'handback' && resolution !== 'end')) return null;
      if (!connection || connection.rpc.closed || isStopping()) return null;
      try {
        const { healthTimeoutMs: timeoutMs } = options;
        const answer = await connection.rpc.request('browser.control.resume', { runId, resolution }, { timeoutMs });
        return (isRecord(answer) && count(own(answer, 'resumed'))) || 0;
      } catch (error) {
        log.info(`Local Runner browser.control.resume failed (${codeOfFailure(error, 'unknown')}).`);
        return null;
      }
    },
  };
}

export type HostRequests = ReturnType<typeof createHostRequests>;
