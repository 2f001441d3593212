/** What the window asks for about a project's folder: to see it, and to place a command on a terminal's prompt. */

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { terminalRunLine } from '../../core-adapter/run-step-facts/agent-task/finishedRun.ts';
import { pause, systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import { type ReadTerminalCommand, TERMINAL_COMMAND_INVALID } from '../../window-contract/requests/terminal.ts';
import { displayPath } from '../shared/files/fileNames.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import type { LocalTerminalHost } from './localTerminalHost.ts';
import { isLive, type TerminalSession } from './session.ts';
import { refusal } from './terminalErrors.ts';
import { terminalPromptLinePayload } from './terminalText.ts';

export type ConfirmRun = (run: { projectId: string; command: string; folder: string }) => Promise<NativeConfirmOutcome>;

export interface FolderCommandsOptions {
  host: Pick<LocalTerminalHost, 'safeRootFor' | 'isRootThere' | 'sessions' | 'isAtPrompt' | 'open' | 'write'>;
  confirmRun: ConfirmRun | null;
  /** A confirmed command lets the person into the folder's terminals too. */
  grant(projectId: string): void;
  /** False once the account's session has ended. */
  isGranted(projectId: string): boolean;
  /** Gives a message when the system refuses. */
  openPath: ((path: string) => Promise<string>) | null;
  home: string;
  log: Pick<Log, 'info'>;
}

const STARTS_WITHIN_MS = 5_000;
const LOOK_MS = 50;

const CANCELLED = refusal('terminal_run_cancelled', 'Cancelled.');
const UNBOUND = ['terminal_project_unbound', 'This project is not bound to a folder on this computer.'] as const;
const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

export function createFolderCommands(options: FolderCommandsOptions) {
  const { host, confirmRun, grant, isGranted, openPath, home, log } = options;

  /** The newest one whose shell waits. A program would take the command for its own input: an editor for changes. */
  async function freeTerminal(projectId: string): Promise<TerminalSession | undefined> {
    for (const session of [...host.sessions.values()].reverse()) {
      if (session.projectId === projectId && isLive(session) && (await host.isAtPrompt(session))) return session;
    }
    return undefined;
  }
  /** Written sooner, the command would stand there twice: as it came, and once more behind the prompt. */
  async function waitForShell(sessionId: string) {
    const until = deadlineIn(systemClock, STARTS_WITHIN_MS);
    for (;;) {
      const session = host.sessions.get(sessionId);
      if (!session || !isLive(session) || (await host.isAtPrompt(session)) || timeLeft(systemClock, until) <= 0) return;
      await pause(systemClock, LOOK_MS);
    }
  }

  async function runCommand({
    projectId,
    command,
    cwd,
  }: ReadTerminalCommand): Promise<{ success: true; sessionId: string; created: boolean } | Refusal> {
    const root = host.safeRootFor(projectId);
    if (!root) return refusal(...UNBOUND);
    const folder = join(root, cwd);
    if (!host.isRootThere(projectId) || !isFolder(folder)) {
      return refusal('terminal_root_missing', 'The folder is missing on this computer.');
    }
    if (!confirmRun) {
      return refusal('terminal_run_unavailable', 'Running in the terminal needs the system confirmation.');
    }
    const outcome = await confirmRun({ projectId, command, folder: displayPath(folder, home) });
    if (outcome === 'cancelled') return CANCELLED;
    if (outcome !== 'confirmed') {
      return refusal('terminal_run_unavailable', 'The system confirmation is not available on this instance.');
    }
    grant(projectId);
    const free = await freeTerminal(projectId);
    if (!isGranted(projectId)) return CANCELLED;
    const opened = free ? null : host.open({ projectId, cols: 100, rows: 30 });
    if (opened && !opened.success) return opened;
    const sessionId = free?.sessionId ?? (opened as { session: { sessionId: string } }).session.sessionId;
    const line = terminalPromptLinePayload(terminalRunLine(command, folder));
    if (line === '') return TERMINAL_COMMAND_INVALID;
    if (opened) await waitForShell(sessionId);
    if (!host.write(sessionId, line)) {
      return refusal('terminal_session_not_found', 'The terminal did not accept the command.');
    }
    log.info(
      `terminal session ${sessionId}: run-in-terminal command placed on the prompt after confirmation, not run ` +
        `(${command.length} characters; content not logged)`,
    );
    return { success: true, sessionId, created: opened !== null };
  }

  async function revealFolder(projectId: string): Promise<{ success: true; revealed: true } | Refusal> {
    const root = host.safeRootFor(projectId);
    if (!root) return refusal(...UNBOUND);
    if (!host.isRootThere(projectId))
      return refusal('terminal_root_missing', 'The bound folder is missing on this computer.');
    if (!openPath) return refusal('terminal_unsupported_platform', 'Revealing folders is not available here.');
    const failure = await openPath(root).catch(messageOf);
    return failure ? refusal('terminal_spawn_failed', failure) : { success: true, revealed: true };
  }

  return { runCommand, revealFolder };
}
