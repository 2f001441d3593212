/**
 * Documents that never leave this computer: the Local Runner reads them, Core holds a reference without content, and this
 * process alone knows which belongs to which. All of it is forgotten with the process.
 */
import { basename, isAbsolute, resolve } from 'node:path';
import {
  conversationCloudParseConsentRoute,
  conversationCloudParseStateRoute,
  readAssistantAttachmentCloudParseConsentRevokeResponse,
  readAssistantAttachmentCloudParseStateResponse,
} from '../../../core-adapter/attachments/cloudParseState.ts';
import {
  isStrictLocalDataHandling,
  readConversationDataHandling,
} from '../../../core-adapter/attachments/dataHandling.ts';
import {
  buildDeviceLocalAttachmentRefRequest,
  readDeviceLocalAttachmentRef,
  readDeviceLocalHandle,
} from '../../../core-adapter/attachments/deviceLocalAttachments.ts';
import type { AssistantAttachmentCloudParseConsent } from '../../../core-adapter/conversation-facts/context/cloudParseConsent.ts';
import {
  DEVICE_LOCAL_HANDLE_LIMITS,
  DEVICE_LOCAL_HANDLE_METHODS,
} from '../../../core-contracts/attachments/deviceLocal.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { DEVICE_NODE_ID } from '../../../core-contracts/device-node/values.ts';
import type { Method } from '../../../core-contracts/routes.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import {
  DEVICE_LOCAL_FILES_AT_ONCE,
  type DeviceLocalAttached,
  type DeviceLocalAvailability,
  type DeviceLocalFile,
  type DeviceLocalFilesAnswer,
} from '../../../window-contract/requests/documents.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import type { AskBff } from '../../shared/core-requests/chatRequests.ts';
import { refusalCode } from '../../shared/core-requests/readBytes.ts';
import { isInside } from '../../shared/files/fileNames.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { sensitiveRefusalCode } from './attachmentPathPolicy.ts';
import type { PastedDocuments, resolvePastedDocuments } from './pastedPathAttachment.ts';

const { register, query: queryMethod, revoke: revokeMethod } = DEVICE_LOCAL_HANDLE_METHODS;
const PENDING_MAX = 2 * DEVICE_LOCAL_HANDLE_LIMITS.handles;
const TEXT_MAX = 200_000;
const PROBE_FRESH_MS = 60_000;
const TIMEOUT_MS = 15_000;
/** Never issued. */
const PROBE_HANDLE = `dlh_${'0'.repeat(32)}`;
/** Names a conversation and a device that do not exist: nothing is stored, whatever Core answers. */
export const DEVICE_LOCAL_PROBE_BODY = {
  conversationId: 'veskbrell-device-local-probe',
  nodeId: `device_node_${'0'.repeat(32)}`,
  handleDigest: '0'.repeat(64),
  contentSha256: '0'.repeat(64),
  byteLength: 1,
  format: 'text',
  fileName: null,
};
/** What the box for files offers. The Runner finds out the format by itself. */
const EXTENSIONS = ['pdf', 'docx', 'xlsx', 'pptx', 'doc', 'xls', 'ppt', 'txt', 'md', 'markdown', 'csv', 'tsv'];
const GONE: ReadonlySet<string> = new Set([
  ...['device_local_file_changed', 'device_local_file_missing', 'device_local_handle_unknown'],
]);

interface AttachmentId {
  attachmentId: string;
}
type RunnerAnswer = { ok: true; value: unknown } | { ok: false; code: string };

export interface DocumentAttachmentsOptions {
  userToken(): string;
  askBff: AskBff;
  runner(method: string, params: unknown): Promise<RunnerAnswer>;
  deviceNodeId(): string | null;
  showOpenFileDialog(box: { title: string; extensions: string[] }): Promise<string[]>;
  sensitivePathReason(path: string): string | null;
  /** The files that the person has pasted just now. */
  pastedPaths(asked: PastedDocuments): ReturnType<typeof resolvePastedDocuments>;
  /** Asks in a box of the system whether the person has dropped these. */
  confirmDropped(paths: readonly string[]): Promise<string>;
  /** The folder on this computer that a project is bound to. */
  projectRoot(projectId: string): string | null;
  /** Aborts when the session that is there now ends. */
  sessionSignal(): AbortSignal;
  clock?: Clock;
  log: Pick<Log, 'info'>;
}

interface HeldFile extends DeviceLocalFile {
  handleId: string;
  conversationId: string;
  refId: string;
}
const viewOf = ({ key, displayName, format, byteLength, expiresAt }: HeldFile): DeviceLocalFile => ({
  key,
  displayName,
  format,
  byteLength,
  expiresAt,
});
const refuse = (code: string, status?: number): Refusal => ({
  success: false,
  error: code,
  code,
  ...(status !== undefined && { status }),
});

export type DocumentAttachments = ReturnType<typeof createDocumentAttachments>;

export function createDocumentAttachments(options: DocumentAttachmentsOptions) {
  const { userToken, askBff, runner, deviceNodeId, sensitivePathReason, sessionSignal, log } = options;
  const { clock = systemClock } = options;
  const held = new Map<string, HeldFile>();
  const unrevoked = new Set<string>();
  const deleted = new Set<string>();
  let core: { token: string; state: DeviceLocalAvailability['core']; until: Deadline } | null = null;
  let ofRunner: { state: DeviceLocalAvailability['runner']; until: Deadline } | null = null;

  /** Null while nobody is signed in. A status of 0 stands for no answer. */
  async function send(method: Method, path: string, body?: unknown) {
    const token = userToken().trim();
    if (token === '') return null;
    const asked = { token, method, timeoutMs: TIMEOUT_MS, ...(body !== undefined && { body }) };
    return askBff(path, asked).catch(() => ({ status: 0, data: null }));
  }
  const failed = ({ status, data }: { status: number; data: unknown }) =>
    status === 0 ? refuse('network', 0) : refuse(refusalCode(data, status), status);

  async function dataHandling(conversationId: string) {
    const answer = await send('GET', attachmentRoutes.dataHandling.path({ conversationId }));
    if (!answer) return refuse('not_signed_in');
    if (answer.status !== 200) return failed(answer);
    const facts = readConversationDataHandling(answer.data, { conversationId });
    return facts ? { success: true as const, dataHandling: facts } : refuse('data_handling_unreadable', 200);
  }

  async function probeCore(): Promise<DeviceLocalAvailability['core']> {
    const token = userToken().trim();
    if (core?.token === token && timeLeft(clock, core.until) > 0) return core.state;
    const answer = await send('POST', attachmentRoutes.registerDeviceLocal.path(), DEVICE_LOCAL_PROBE_BODY);
    const { status = 0, data = null } = answer ?? {};
    const isKnown = refusalCode(data, status).startsWith('device_local_attachment_');
    const isOn = (status === 409 || status === 400) && isKnown;
    const state = isOn ? 'on' : status === 404 || status === 405 ? 'off' : 'unknown';
    core = { token, state, until: deadlineIn(clock, PROBE_FRESH_MS) };
    return state;
  }
  async function probeRunner(): Promise<DeviceLocalAvailability['runner']> {
    if (ofRunner && timeLeft(clock, ofRunner.until) > 0) return ofRunner.state;
    const asked = { handleId: PROBE_HANDLE, conversationId: 'probe', op: 'inspect' };
    const answer = await runner(queryMethod, asked);
    const code = answer.ok ? '' : answer.code;
    const isOff = ['device_local_disabled', 'runner_method_unsupported', 'rpc_method_not_found'].includes(code);
    const state = code === 'device_local_handle_unknown' ? 'on' : isOff ? 'off' : 'unavailable';
    ofRunner = { state, until: deadlineIn(clock, PROBE_FRESH_MS) };
    return state;
  }
  async function availability(conversationId: string | null): Promise<DeviceLocalAvailability> {
    const deviceRegistered = DEVICE_NODE_ID.test(deviceNodeId() ?? '');
    const facts = conversationId === null ? null : await dataHandling(conversationId);
    const strictLocal = facts?.success === true && isStrictLocalDataHandling(facts.dataHandling);
    if (!strictLocal) {
      return { available: false, strictLocal, core: 'unknown', runner: 'unavailable', deviceRegistered };
    }
    const [ofCore, ofTheRunner] = await Promise.all([probeCore(), probeRunner()]);
    const available = ofCore === 'on' && ofTheRunner === 'on' && deviceRegistered;
    return { available, strictLocal, core: ofCore, runner: ofTheRunner, deviceRegistered };
  }

  async function revoke(handleId: string): Promise<boolean> {
    const answer = await runner(revokeMethod, { handleId });
    // A Runner that was started anew holds none any more.
    const isSettled = answer.ok || answer.code === 'device_local_handle_unknown';
    if (isSettled) unrevoked.delete(handleId);
    else if (unrevoked.size < PENDING_MAX) unrevoked.add(handleId);
    return isSettled;
  }
  async function drop(files: readonly HeldFile[]): Promise<number> {
    for (const { key } of files) held.delete(key);
    for (const { handleId } of files) await revoke(handleId);
    return files.length;
  }

  /** Gives what was held, or why it was not taken. Whatever fails after the Runner has answered ends its handle. */
  async function hold(
    conversationId: string,
    path: string,
    selection: string,
    ended: AbortSignal,
  ): Promise<HeldFile | string> {
    if (!isAbsolute(path) || path.length > DEVICE_LOCAL_HANDLE_LIMITS.pathChars) return 'attachment_path_invalid';
    const reason = sensitivePathReason(path);
    if (reason !== null) return sensitiveRefusalCode(reason);
    if (held.size >= DEVICE_LOCAL_HANDLE_LIMITS.handles) return 'local_command_limit';
    const answer = await runner(register, { path, conversationId, selection });
    if (!answer.ok) return answer.code;
    const named = isRecord(answer.value) ? own(answer.value, 'handleId') : null;
    const refused = async (code: string) => {
      if (typeof named === 'string') await revoke(named);
      return code;
    };
    const isOver = () => ended.aborted || deleted.has(conversationId);
    if (isRecord(answer.value) && own(answer.value, 'byteLength') === 0) return refused('empty');
    const handle = readDeviceLocalHandle(answer.value);
    if (handle?.conversationId !== conversationId) return refused('device_local_answer_invalid');
    if (isOver()) return refused('cancelled');
    const body = buildDeviceLocalAttachmentRefRequest(handle, deviceNodeId() ?? '');
    const stored = await send('POST', attachmentRoutes.registerDeviceLocal.path(), body);
    if (isOver()) return refused('cancelled');
    if (!stored) return refused('not_signed_in');
    const reference = stored.status === 200 ? readDeviceLocalAttachmentRef(stored.data) : null;
    if (!reference) return refused(failed(stored).code!);
    const { handleId, handleDigest: key, displayName, format, byteLength, expiresAt } = handle;
    return { key, handleId, conversationId, refId: reference.refId, displayName, format, byteLength, expiresAt };
  }

  async function registerPaths(
    conversationId: string,
    paths: readonly string[],
    selection: string,
    ended: AbortSignal,
  ): Promise<Exclude<DeviceLocalFilesAnswer, Refusal>> {
    const files: DeviceLocalFile[] = [];
    const refused: { name: string; code: string }[] = [];
    for (const path of paths.slice(0, DEVICE_LOCAL_FILES_AT_ONCE)) {
      if (ended.aborted) break;
      const taken = await hold(conversationId, path, selection, ended);
      if (typeof taken === 'string') {
        refused.push({ name: cut(basename(path), 255), code: taken });
        continue;
      }
      held.set(taken.key, taken);
      files.push(viewOf(taken));
    }
    log.info(`Device-local files registered (${selection}): ${files.length}, refused: ${refused.length}.`);
    return { success: true, files, refused };
  }
  function projectRootOf(projectId: string | null): string | null {
    const root = projectId === null ? null : options.projectRoot(projectId);
    return root === null ? null : (realPathOf(root) ?? resolve(root));
  }
  /** The page alone proves nothing: outside its project's folder, where every run reads, the person is asked. */
  async function registerDropped(
    conversationId: string,
    paths: readonly string[],
    projectRoot: string | null,
    ended: AbortSignal,
  ) {
    const isKnown = (path: string) => projectRoot !== null && isInside(projectRoot, realPathOf(path) ?? resolve(path));
    const asked = paths.filter(path => !isKnown(path));
    const outcome = asked.length > 0 ? await options.confirmDropped(asked) : 'confirmed';
    return outcome === 'confirmed' ? registerPaths(conversationId, paths, 'drop', ended) : refuse(outcome);
  }
  const isCurrent = ({ expiresAt }: DeviceLocalFile) => Date.parse(expiresAt) > clock.now();
  const ofConversation = (conversationId: string | null) =>
    [...held.values()].filter(file => file.conversationId === conversationId);
  const heldAs = ({ key, conversationId }: Pick<HeldFile, 'key' | 'conversationId'>) => {
    const file = held.get(key);
    return file?.conversationId === conversationId ? file : undefined;
  };

  async function withdraw(path: string) {
    const answer = await send('DELETE', path);
    if (!answer) return refuse('not_signed_in');
    if (answer.status === 404) return refuse('cloud_parse_withdraw_unavailable', 404);
    if (answer.status !== 200) return failed(answer);
    const read = readAssistantAttachmentCloudParseConsentRevokeResponse(answer.data);
    if (!read) return refuse('cloud_parse_withdraw_unreadable', 200);
    return { success: true as const, revoked: read.revoked, ...(read.scope && { scope: read.scope }) };
  }
  return {
    dataHandling,
    availability,
    async chooseReader({ conversationId, nodeId }: { conversationId: string; nodeId: string }) {
      const path = attachmentRoutes.reader.path({ conversationId });
      const answer = await send('PUT', path, { nodeId });
      if (!answer) return refuse('not_signed_in');
      return answer.status === 200 ? { success: true as const } : failed(answer);
    },
    async cloudParseConsent({ attachmentId, body }: AttachmentId & { body: AssistantAttachmentCloudParseConsent }) {
      const answer = await send('POST', attachmentRoutes.cloudParseConsent.path({ attachmentId }), body);
      if (!answer) return refuse('not_signed_in');
      const isTaken = answer.status === 200 || answer.status === 201;
      return isTaken ? { success: true as const, decision: body.decision, scope: body.scope } : failed(answer);
    },
    withdrawCloudParseConsent: ({ attachmentId }: AttachmentId) =>
      withdraw(attachmentRoutes.cloudParseConsent.path({ attachmentId })),
    withdrawConversationCloudParseConsent: (asked: { conversationId: string; format: string | null }) =>
      withdraw(conversationCloudParseConsentRoute(asked.conversationId, asked.format)),
    async cloudParseState(conversationId: string) {
      const answer = await send('GET', conversationCloudParseStateRoute(conversationId));
      if (!answer) return refuse('not_signed_in');
      if (answer.status === 404) return refuse('cloud_parse_state_unavailable', 404);
      if (answer.status !== 200) return failed(answer);
      const state = readAssistantAttachmentCloudParseStateResponse(answer.data);
      if (!state || state.conversationId !== conversationId) return refuse('cloud_parse_state_unreadable', 200);
      return { success: true as const, state };
    },

    async pick({ conversationId }: { conversationId: string }): Promise<DeviceLocalFilesAnswer> {
      // A box may stay open beyond the session in which it was asked for.
      const ended = sessionSignal();
      if (!(await availability(conversationId)).available) return refuse('device_local_unavailable');
      const paths = await options.showOpenFileDialog({ title: 'VeskBrell', extensions: EXTENSIONS });
      return paths.length === 0 ? refuse('cancelled') : registerPaths(conversationId, paths, 'dialog', ended);
    },
    /** Of a drop or paste: `paths` come from the bridge, which has them from the files themselves. */
    async attach(asked: DeviceLocalAttached): Promise<DeviceLocalFilesAnswer> {
      const { conversationId, source, paths: pagePaths, projectId } = asked;
      const ended = sessionSignal();
      const projectRoot = projectRootOf(projectId);
      if (source === 'drop') {
        if (pagePaths.length === 0) return refuse('attachment_path_not_user_selected');
        if (!(await availability(conversationId)).available) return refuse('device_local_unavailable');
        return registerDropped(conversationId, pagePaths, projectRoot, ended);
      }
      // First, since what proves the paste holds for a moment only.
      const pasted = await options.pastedPaths({ pagePaths, projectRoot });
      if (!pasted.success) return pasted;
      if (!(await availability(conversationId)).available) return refuse('device_local_unavailable');
      const answer = await registerPaths(conversationId, pasted.paths, 'paste', ended);
      return { ...answer, refused: [...pasted.refused, ...answer.refused] };
    },
    list: (conversationId: string | null) => ofConversation(conversationId).filter(isCurrent).map(viewOf),
    async query(asked: { key: string; conversationId: string; op: string | null; query: string }) {
      const file = heldAs(asked);
      if (!file) return refuse('device_local_handle_unknown');
      const { op, query } = asked;
      if (op === null || (op === 'search' && query === '')) return refuse('device_local_query_invalid');
      const { handleId, conversationId } = file;
      const args = op === 'search' ? { query } : {};
      const answer = await runner(queryMethod, { handleId, conversationId, op, args });
      if (!answer.ok) {
        if (GONE.has(answer.code)) await drop([file]);
        return refuse(answer.code);
      }
      const value = isRecord(answer.value) ? answer.value : {};
      const text = own(value, 'text');
      const facts = own(value, 'facts');
      const shown = Object.entries(isRecord(facts) ? facts : {}).filter(
        ([key, fact]) =>
          !['path', 'place', 'accessKey'].includes(key) &&
          (fact === null ||
            ['number', 'boolean'].includes(typeof fact) ||
            (typeof fact === 'string' && fact.length <= 120)),
      );
      const told = typeof text === 'string' ? cut(text, TEXT_MAX) : '';
      return { success: true as const, text: told, facts: Object.fromEntries(shown) };
    },
    async remove(asked: Pick<HeldFile, 'key' | 'conversationId'>) {
      const file = heldAs(asked);
      if (file) await drop([file]);
      return { success: file !== undefined };
    },

    /** What a run of this conversation may read. */
    runAttachmentRefIds: (conversationId: string): string[] =>
      ofConversation(conversationId)
        .filter(isCurrent)
        .map(({ refId }) => refId),
    revokeConversation(conversationId: string): Promise<number> {
      deleted.add(conversationId);
      return drop(ofConversation(conversationId));
    },
    async revokeAll(reason: string): Promise<number> {
      core = null;
      ofRunner = null;
      const count = await drop([...held.values()]);
      if (count > 0) log.info(`Device-local files revoked (${reason}): ${count}.`);
      return count;
    },
    /** The Runner is there again. */
    async retryPendingRevocations(): Promise<number> {
      ofRunner = null;
      let settled = 0;
      for (const handleId of [...unrevoked]) if (await revoke(handleId)) settled++;
      return settled;
    },
    get heldCount(): number {
      return held.size;
    },
    get pendingRevocationCount(): number {
      return unrevoked.size;
    },
  };
}
