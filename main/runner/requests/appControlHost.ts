/**
 * Answers what only the desktop has: its terminals, its log, one-shot commands with an administrator's rights. Folders
 * are never named, and what is typed or shown in a terminal never reaches the log.
 */
import {
  type HostRequest,
  type HostRequestOf,
  type HostResponseCode,
  type HostResponseV1,
  LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS,
  sanitizeHostRequest,
} from '../../../core-contracts/runner/hostRequest.ts';
import type { Log } from '../../../shared/log.ts';
import type { Logger } from '../../shared/platform/logger.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';

export const APP_CONTROL_HOST_SESSION_LIMIT = 50;
/** @public */
export const APP_CONTROL_TERMINAL_SEND_REMOVED = 'terminal_send_removed';

interface Ended {
  code: number | null;
  signal?: string | null;
}
export interface TerminalSessionFacts {
  sessionId: string;
  projectId: string;
  startedAt: string;
  exited?: Ended;
}

/** The terminals of the application, oldest first. */
export interface TerminalHost {
  listSessions(filter: { projectId?: string }): readonly TerminalSessionFacts[];
  tail(sessionId: string, options: { tailBytes: number; stripAnsi: boolean }): Promise<TerminalTail> | TerminalTail;
  open?(of: { projectId: string }): Promise<{ success: boolean; session?: { sessionId: string }; code?: string }>;
  send?(
    sessionId: string,
    input: string,
    options: { waitMs: number; quietMs: number; isWanted(): boolean },
  ): Promise<unknown>;
  resumeTakeover?(sessionId: string): unknown;
}
interface TerminalTail {
  text: string;
  bytesTotal: number;
  truncated: boolean;
  exited?: Ended;
}

export interface PrivilegedCommands {
  start(args: unknown): unknown;
  status(operationId: string): unknown;
  cancel(operationId: string): unknown;
  dispose(): void;
}

export interface AppControlOptions {
  privilegedCommands?: PrivilegedCommands;
  logTail: Logger['tail'];
  /** Null while there is none. */
  terminal(): TerminalHost | null;
  /** Throws a terminal's code where the person has not let the assistant in. */
  authorizeTerminal?(projectId: string): Promise<unknown>;
  showTerminal?(projectId: string, sessionId: string): void;
  log?: Pick<Log, 'warn'>;
}

/** A folder that is not bound here reads like one that does not exist. */
const FAILURES: Readonly<Record<string, HostResponseCode>> = {
  terminal_session_not_found: 'app_target_not_owned',
  terminal_project_unbound: 'app_target_not_owned',
  terminal_root_missing: 'app_target_not_owned',
  terminal_session_ended: 'app_state_conflict',
  terminal_user_takeover_required: 'app_state_conflict',
  terminal_invalid_input: 'app_invalid_input',
  log_tail_invalid_input: 'app_invalid_input',
  host_request_kind_unowned: 'app_invalid_input',
  [APP_CONTROL_TERMINAL_SEND_REMOVED]: 'app_invalid_input',
};

export function appControlFailureCode(error: unknown): HostResponseCode {
  const code = codeOfFailure(error, '');
  return (Object.hasOwn(FAILURES, code) && FAILURES[code]) || 'app_source_unavailable';
}

const exitOf = ({ exited }: { exited?: Ended }) =>
  exited && { exited: { code: exited.code, signal: exited.signal ?? null } };

export class AppControlHost {
  readonly #options: AppControlOptions;

  constructor(options: AppControlOptions) {
    this.#options = options;
  }

  /** Null when the request names nobody to answer. Never fails. `isWanted` says whether who asked is still there. */
  async handle(value: unknown, isWanted: () => boolean = () => true): Promise<HostResponseV1 | null> {
    const read = sanitizeHostRequest(value);
    if ('invalid' in read) {
      return read.requestId === null ? null : { requestId: read.requestId, ok: false, code: 'app_invalid_input' };
    }
    const { requestId, kind } = read.request;
    try {
      return { requestId, ok: true, result: await this.#answer(read.request, isWanted) };
    } catch (error) {
      const code = appControlFailureCode(error);
      if (code === 'app_source_unavailable') {
        this.#options.log?.warn(`Local Runner host request ${kind} failed (${codeOfFailure(error, 'error')}).`);
      }
      return { requestId, ok: false, code };
    }
  }

  /** Nobody could take their answers any more. */
  cancelPrivilegedCommands(): void {
    this.#options.privilegedCommands?.dispose();
  }

  async #answer(request: HostRequest, isWanted: () => boolean): Promise<unknown> {
    switch (request.kind) {
      case 'command.privileged.start':
        return this.#privileged().start(request.args);
      case 'command.privileged.status':
        return this.#privileged().status(request.args.operationId);
      case 'command.privileged.cancel':
        return this.#privileged().cancel(request.args.operationId);
      case 'terminal.list': {
        const { projectId } = request.args;
        const sessions = this.#terminal().listSessions(projectId ? { projectId } : {});
        return {
          sessions: sessions.slice(-APP_CONTROL_HOST_SESSION_LIMIT).map(session => {
            const { sessionId, projectId, startedAt } = session;
            return { sessionId, projectId, startedAt, ...exitOf(session) };
          }),
        };
      }
      case 'terminal.tail': {
        const tailBytes = Math.min(request.args.tailBytes, LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS.tailBytes);
        const tail = await this.#terminal().tail(request.args.sessionId, { tailBytes, stripAnsi: true });
        return { text: tail.text, bytesTotal: tail.bytesTotal, truncated: tail.truncated, ...exitOf(tail) };
      }
      case 'log.tail': {
        const { grep, ...options } = request.args;
        const tail = await this.#options.logTail({ ...options, ...(grep && { grep }) });
        return { ...tail, entries: tail.entries.slice(-LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS.logLimit) };
      }
      case 'terminal.send':
        return this.#send(request.args, isWanted);
      case 'terminal.resume': {
        const terminal = this.#terminal();
        if (!terminal.resumeTakeover) throw unavailable('Terminal takeover unavailable.');
        return terminal.resumeTakeover(request.args.sessionId);
      }
      default:
        throw hostError('host_request_kind_unowned');
    }
  }

  /** One command into a terminal that the person sees. */
  async #send(args: HostRequestOf<'terminal.send'>['args'], isWanted: () => boolean): Promise<unknown> {
    const { input, waitMs, quietMs } = args;
    if (!args.explicitPanelRequest) throw invalid('Explicit terminal-panel request required.');
    if (input.replace(/\n$/, '').includes('\n')) throw invalid('One command per action.');
    const terminal = this.#terminal();
    const named = terminal.listSessions({}).find(one => one.sessionId === args.sessionId);
    // The terminal decides whose it is: text for one project must never be typed into another's.
    const projectId = args.sessionId ? named?.projectId : args.projectId;
    if (!projectId || (args.projectId && args.projectId !== projectId)) {
      throw hostError('terminal_session_not_found', { message: 'Unknown terminal project.' });
    }
    if (!this.#options.authorizeTerminal) throw unavailable('Nobody lets the assistant into a terminal.');
    await this.#options.authorizeTerminal(projectId);
    // The person may have taken their time, and who asked will ask again.
    if (!isWanted()) throw unavailable('Nobody waits for the terminal any more.');
    const sessionId = args.sessionId ?? (await this.#open(terminal, projectId));
    if (!terminal.send) throw unavailable('Terminal writer unavailable.');
    this.#options.showTerminal?.(projectId, sessionId);
    return terminal.send(sessionId, input, { waitMs, quietMs, isWanted });
  }

  async #open(terminal: TerminalHost, projectId: string): Promise<string> {
    const opened = await terminal.open?.({ projectId });
    if (opened?.success && opened.session) return opened.session.sessionId;
    throw hostError(opened?.code ?? 'terminal_host_unavailable', { message: 'Terminal could not be opened.' });
  }

  #terminal(): TerminalHost {
    const terminal = this.#options.terminal();
    if (!terminal) throw unavailable('The terminal host is not available.');
    return terminal;
  }

  #privileged(): PrivilegedCommands {
    const { privilegedCommands } = this.#options;
    if (!privilegedCommands) throw hostError('privileged_commands_unavailable');
    return privilegedCommands;
  }
}

const unavailable = (message: string) => hostError('terminal_host_unavailable', { message });
const invalid = (message: string) => hostError('terminal_invalid_input', { message });
