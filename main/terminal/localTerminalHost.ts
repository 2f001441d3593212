/**
 * All terminals of the application: each is the person's own login shell in the folder of a project. What they show or
 * take is never logged.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { type Clock, passedSince, steadyClock, systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { byteLength } from '../../shared/reading/values.ts';
import { createWorkInTurn } from '../../shared/workByKey.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { TerminalOpened } from '../../window-contract/requests/terminal.ts';
import {
  clampTerminalSize,
  LOCAL_TERMINAL_LIMITS,
  type TerminalExit,
  type TerminalHand,
  type TerminalSize,
} from '../../window-contract/terminal/localTerminalContracts.ts';
import { displayPath } from '../shared/files/fileNames.ts';
import { buildChildEnv, defaultChildEnvContext } from '../shared/platform/childEnvironment.ts';
import { runTool } from '../shared/platform/toolRunner.ts';
import { drawnRow, isShellPrompt, ROW_CHARS } from './drawnRow.ts';
import { createProcessTrees, descendantsOf, directChildren, type Front, frontOf } from './processTree.ts';
import { endsInSecretPrompt, PROMPT_RAW_CHARS } from './secretPrompts.ts';
import { createSession, isLive, type TerminalSession, viewOf } from './session.ts';
import { refusal } from './terminalErrors.ts';
import { isTerminalAutomaticReply, reportsMouse } from './terminalReplies.ts';
import { resolveTerminalShell, terminalSpawnPlan } from './terminalSpawn.ts';
import { goesOn, mayRead, type Turn, turnAt, waitsForCommand } from './turn.ts';
import { createTypedAhead, isAhead } from './typedAhead.ts';

export interface LocalTerminalHostOptions {
  /** The folder of a project on this computer. */
  rootFor(projectId: string): string | null;
  /** Whether that folder is in its place, and no other one. */
  isRootThere(projectId: string): boolean;
  /** Null unless the person lets terminals use their SSH agent. */
  sshAgentSocket(): string | null;
  /** Everything that a shell prints, as it comes. */
  onOutput(sessionId: string, chunk: string): void;
  onExit(sessionId: string, exit: TerminalExit): void;
  onHand(sessionId: string, hand: TerminalHand): void;
  log: Pick<Log, 'info' | 'warn'>;
  platform?: NodeJS.Platform;
  context?: typeof defaultChildEnvContext;
  spawnShell?: typeof spawn;
  descendants?: typeof descendantsOf;
  children?: typeof directChildren;
  kill?: (pid: number, signal: NodeJS.Signals | 0) => unknown;
  clock?: Clock;
  killGraceMs?: number;
  ttyDiscoveryTimeoutMs?: number;
  ttyDiscoveryPollMs?: number;
  reconcileIntervalMs?: number;
}

/** Output comes in pieces, and one may end with any word: whoever asks says nothing more. */
const ASKS_FOR_MS = 100;
/** Between two looks whether what was told to end has done so. */
const END_LOOK_MS = 50;
const SIZE_SEEN_MS = 200;
/** Where a device disappears with its terminal, its end is seen this soon. */
const DEVICE_LOOK_MS = 200;
/** What a person has pressed is seen by then, also on a slow line to another computer. */
const SEEN_MS = 700;
/** An assistant that still waits for the person has tried again by then. */
const ASKS_AGAIN_MS = 3_000;

export type LocalTerminalHost = ReturnType<typeof createLocalTerminalHost>;

export function createLocalTerminalHost(options: LocalTerminalHostOptions) {
  const { rootFor, log, platform = process.platform, clock = systemClock, context = defaultChildEnvContext } = options;
  const { spawnShell = spawn, children = directChildren, killGraceMs = 2000 } = options;
  const { ttyDiscoveryTimeoutMs = 5000, ttyDiscoveryPollMs = 50, reconcileIntervalMs = 3000 } = options;
  const trees = createProcessTrees({
    descendants: options.descendants ?? descendantsOf,
    kill: options.kill ?? ((pid, signal) => process.kill(pid, signal)),
    log,
  });
  const steady = steadyClock(clock);
  const sessions = new Map<string, TerminalSession>();
  const inTurn = createWorkInTurn<string>();
  const endings = new Set<Promise<void>>();
  let isDisposed = false;
  let stopReconciling = () => {};

  const labelOf = ({ sessionId }: TerminalSession) => `terminal session ${sessionId}`;

  function safeRootFor(projectId: string): string | null {
    const root = rootFor(projectId);
    return root !== null && isAbsolute(root) ? root : null;
  }
  const isRootThere = (projectId: string) => isFolder(safeRootFor(projectId) ?? '') && options.isRootThere(projectId);

  function environmentOf(shell: string, { cols, rows }: TerminalSize) {
    const socket = options.sshAgentSocket();
    const extra = { SHELL: shell, COLUMNS: `${cols}`, LINES: `${rows}`, ...(socket && { SSH_AUTH_SOCK: socket }) };
    return buildChildEnv('user-terminal', { extra }, context());
  }

  function open(asked: { projectId: string } & Partial<TerminalSize>): TerminalOpened | Refusal {
    const projectId = String(asked.projectId ?? '').trim();
    if (isDisposed) return refusal('terminal_spawn_failed', 'The terminal host is shutting down.');
    if (projectId === '') return refusal('terminal_invalid_input', 'A project id is required.');
    const cwd = safeRootFor(projectId);
    if (cwd === null) {
      return refusal('terminal_project_unbound', 'This project is not bound to a folder on this computer.');
    }
    if (!isRootThere(projectId))
      return refusal('terminal_root_missing', 'The bound folder is missing on this computer.');
    const live = [...sessions.values()].filter(one => one.projectId === projectId && one.exit === null);
    const { sessionsPerProject, replayBytes } = LOCAL_TERMINAL_LIMITS;
    if (live.length >= sessionsPerProject) {
      return refusal('terminal_session_limit', `Up to ${sessionsPerProject} terminals per project.`);
    }

    const size = clampTerminalSize(asked);
    const { env: own, home } = context();
    const shell = resolveTerminalShell(own['SHELL'], textOf('/etc/shells'), existsSync);
    let env: Record<string, string>;
    try {
      env = environmentOf(shell, size);
    } catch (error) {
      log.warn(`terminal session for project ${projectId} not started: environment unavailable (${messageOf(error)})`);
      return refusal('terminal_spawn_failed', 'The terminal could not be started.');
    }
    const ttyFolder = privateFolder();
    const removeFolder = () => void (ttyFolder && rmSync(ttyFolder, { recursive: true, force: true }));
    const ttyFile = ttyFolder ? join(ttyFolder, 'tty') : '/dev/null';
    const plan = terminalSpawnPlan(platform, { ...size, ttyFile, shell });
    if (!plan) {
      removeFolder();
      return refusal('terminal_unsupported_platform', 'The local terminal is available on macOS and Linux only.');
    }
    let child: ChildProcess;
    try {
      child = spawnShell(plan.program, plan.args, { cwd, env: { ...env, ...plan.env }, stdio: 'pipe' });
    } catch (error) {
      removeFolder();
      log.warn(`terminal session for project ${projectId} could not start: ${messageOf(error)}`);
      return refusal('terminal_spawn_failed', 'The terminal could not be started.');
    }
    const session = createSession(
      {
        sessionId: `term_${randomBytes(8).toString('hex')}`,
        projectId,
        cwd,
        shell,
        child,
        ...size,
        displayPath: displayPath(cwd, home),
        folderName: basename(cwd) || cwd,
        startedAt: clock.now(),
      },
      replayBytes,
    );
    sessions.set(session.sessionId, session);
    listen(session);
    if (ttyFolder) discoverTty(session, ttyFile, removeFolder);
    reconcileWhileNeeded();
    log.info(`${labelOf(session)} opened for project ${projectId} (${shell}, ${size.cols}x${size.rows})`);
    return { success: true, session: viewOf(session), replay: '' };
  }

  function listen(session: TerminalSession) {
    const { child } = session;
    for (const stream of [child.stdout, child.stderr]) {
      // Each read may end within a character.
      const decoder = new StringDecoder('utf8');
      stream?.on('data', (data: Buffer) => {
        session.bytesTotal += data.length;
        const chunk = decoder.write(data);
        if (chunk !== '') take(session, chunk, data.length);
      });
      stream?.on('error', () => {});
    }
    child.stdin?.on('error', () => {});
    child.on('error', error => {
      log.warn(`${labelOf(session)} process error: ${messageOf(error)}`);
      finish(session, { code: null, signal: null });
    });
    // Unlike its exit, this comes after the last output.
    child.on('close', (code, signal) => finish(session, { code, signal }));
  }

  function take(session: TerminalSession, chunk: string, bytes: number) {
    session.buffer.push(chunk, bytes);
    if (session.own && (session.own.shownAt === null || !isDrawnAnew(session))) session.own.shownAt = steady.now();
    session.reportsMouse = reportsMouse(chunk, session.reportsMouse);
    session.takeover.noteOutput(chunk);
    session.stopAsking?.();
    session.stopAsking = asksForSecret(session) ? clock.after(ASKS_FOR_MS, () => lock(session)) : null;
    session.onOutput.tell(chunk, bytes);
    options.onOutput(session.sessionId, chunk);
    tellHand(session);
  }

  /** For another size, and says nothing new. */
  function isDrawnAnew(session: TerminalSession): boolean {
    const { sized } = session;
    return sized !== null && steady.now() - sized.at < SIZE_SEEN_MS && rowOf(session).before === sized.row;
  }

  const asksForSecret = (session: TerminalSession) =>
    endsInSecretPrompt(session.buffer.end(PROMPT_RAW_CHARS)) && !session.takeover.line.isShownIn(rowOf(session));
  function lock(session: TerminalSession) {
    session.takeover.lock();
    tellHand(session);
  }
  const isAnswered = (session: TerminalSession) => session.takeover.isAnswered(standOf(session));
  const standOf = (session: TerminalSession) => ({
    bytesTotal: session.bytesTotal,
    isAsked: asksForSecret(session),
    row: rowOf(session),
  });

  /** The assistant was refused, and the person is told why. */
  function letWait(session: TerminalSession, waitsFor: 'line' | 'program') {
    session.waitsFor = waitsFor;
    session.refusedAt = clock.now();
    tellHand(session);
  }

  function tellHand(session: TerminalSession) {
    const { takeover } = session;
    const isAsked = takeover.isLocked && !isAnswered(session);
    const isKept = !isAsked && typedAhead.isLong(session);
    const hand = session.exit ? null : isKept ? 'ahead' : takeover.hand(isAsked, session.waitsFor);
    if (hand === session.hand) return;
    session.hand = hand;
    options.onHand(session.sessionId, hand);
  }

  function discoverTty(session: TerminalSession, file: string, removeFolder: () => void) {
    const until = deadlineIn(clock, ttyDiscoveryTimeoutMs);
    const look = () => {
      if (session.exit) return removeFolder();
      const device = textOf(file).trim();
      if (device.startsWith('/dev/')) {
        removeFolder();
        session.tty = device;
        if (session.pendingSize) void applySize(session, session.pendingSize);
        session.pendingSize = null;
        return;
      }
      if (timeLeft(clock, until) > 0) return void clock.after(ttyDiscoveryPollMs, look);
      removeFolder();
      log.warn(`${labelOf(session)}: pty device not reported; resizes after start are unavailable`);
    };
    clock.after(ttyDiscoveryPollMs, look);
  }

  async function setSize(session: TerminalSession, { cols, rows }: TerminalSize): Promise<boolean> {
    const device = [platform === 'darwin' ? '-f' : '-F', session.tty ?? ''];
    session.sized = { at: steady.now(), row: rowOf(session).before };
    const args = [...device, 'cols', `${cols}`, 'rows', `${rows}`];
    const { code, stderr } = await runTool('/bin/stty', args, { timeoutMs: 2000 });
    if (code !== 0 && !session.exit) log.warn(`${labelOf(session)} resize failed: ${stderr.trim() || `code ${code}`}`);
    return code === 0;
  }

  const applySize = (session: TerminalSession, { cols, rows }: TerminalSize): Promise<boolean> =>
    // Of several that wait only the last one counts.
    inTurn(session.sessionId, () =>
      cols === session.cols && rows === session.rows ? setSize(session, session) : true,
    );

  /** A program that fills the screen draws all of it once the size changes. Of what it drew before, only the end is left. */
  async function redraw(sessionId: string): Promise<void> {
    const session = sessions.get(sessionId);
    if (!session?.tty || !isLive(session) || !session.buffer.isScreenCut) return;
    await inTurn(sessionId, async () => {
      await setSize(session, { cols: session.cols, rows: session.rows + 1 });
      // Many look only now and then, and only at the size.
      await pause(SIZE_SEEN_MS);
      await setSize(session, session);
    });
  }

  async function resize(sessionId: string, asked: unknown): Promise<boolean> {
    const session = sessions.get(sessionId);
    if (!session || session.exit) return false;
    const size = clampTerminalSize(asked, session);
    if (size.cols === session.cols && size.rows === session.rows && !session.pendingSize) return true;
    Object.assign(session, size);
    session.pendingSize = session.tty ? null : size;
    return session.tty ? applySize(session, size) : true;
  }

  /** Of a person: what the emulator answers by itself begins no line. */
  function write(sessionId: string, data: unknown): boolean {
    const session = sessions.get(sessionId);
    if (!session) return false;
    const isTyped = !isTerminalAutomaticReply(data, { oldMouse: session.reportsMouse });
    return isTyped && typeof data === 'string' ? typedAhead.write(session, data) : writeTo(session, data);
  }

  function sendTyped(session: TerminalSession, keys: string, isCommand = false): boolean {
    session.typed = { at: clock.now() };
    const before = { ...standOf(session), isCommand };
    if (!writeTo(session, keys)) return false;
    session.takeover.noteWritten(keys, before);
    if (session.waitsFor === 'line' && session.takeover.line.isEmpty) session.waitsFor = null;
    tellHand(session);
    return true;
  }

  const rowOf = ({ buffer }: TerminalSession) => drawnRow(buffer.end(ROW_CHARS));
  const lookInFront = async ({ child: { pid } }: TerminalSession): Promise<Front | null> =>
    pid === undefined ? null : frontOf(pid);
  const typedAhead = createTypedAhead({ clock: steady, lookInFront, rowOf, asksForSecret, send: sendTyped, tellHand });

  /** Where a line would go that the assistant writes now. */
  async function turnOf(session: TerminalSession): Promise<Turn> {
    const { typed, takeover } = session;
    if (session.own?.isLast && !isAhead(session)) return 'free';
    const seen = { front: await lookInFront(session), row: rowOf(session) };
    // It is about to get the line that the person has typed ahead.
    if (isAhead(session) && waitsForCommand(seen)) return 'line';
    const { own } = session;
    if (own?.isLast) return seen.front && mayRead(seen.front) ? 'free' : 'busy';
    const isTyping = typed !== session.typed || (typed !== null && passedSince(clock, typed.at) < SEEN_MS);
    // Whatever runs there since the person's answer belongs to the same line.
    const ownGroup = (own?.answeredAt != null ? seen.front?.group : own?.group) ?? null;
    return turnAt({ ...seen, line: takeover.line, isTyping, ownGroup });
  }

  /** The assistant's line goes out now. */
  function beginOwnLine(session: TerminalSession) {
    if (session.own?.isLast) session.takeover.line.meet(rowOf(session));
    else session.takeover.begin(rowOf(session));
    const { own, bytesTotal: bytesBefore } = session;
    const fresh = { at: steady.now(), bytesBefore, shownAt: null, answeredAt: null };
    session.own = { isLast: true, group: own?.group ?? null, ...fresh };
    session.waitsFor = null;
  }

  function writeTo(session: TerminalSession, data: unknown): boolean {
    const { stdin } = session.child;
    if (!isLive(session) || typeof data !== 'string' || data === '' || !stdin?.writable) return false;
    const { writeBytes } = LOCAL_TERMINAL_LIMITS;
    try {
      stdin.write(byteLength(data) > writeBytes ? data.slice(0, writeBytes) : data);
      return true;
    } catch {
      return false;
    }
  }

  function terminate(session: TerminalSession, reason: string): Promise<void> {
    if (session.closing) return session.closing;
    if (session.exit) return Promise.resolve();
    log.info(`${labelOf(session)} closing (${reason})`);
    const ending = endTree(session).finally(() => endings.delete(ending));
    session.closing = ending;
    endings.add(ending);
    return ending;
  }

  /** What ignores the hang-up is killed, also when the shell itself has long gone. */
  async function endTree(session: TerminalSession) {
    const { child } = session;
    const label = labelOf(session);
    // Listed first: at its parent's end a program leaves the tree.
    const tree = await trees.of(child, label);
    child.stdin?.end();
    // Nobody reads on: a program that still prints must be able to end.
    child.stdout?.resume();
    trees.signal(tree, 'SIGHUP', label);
    const until = deadlineIn(clock, killGraceMs);
    while (timeLeft(clock, until) > 0 && trees.alive(tree).length > 0) await pause(END_LOOK_MS);
    trees.signal(trees.alive(tree), 'SIGKILL', label);
    if (!session.exit) child.kill('SIGKILL');
  }
  const pause = (ms: number) => new Promise<void>(resolve => void clock.after(ms, resolve));

  function finish(session: TerminalSession, exit: TerminalExit) {
    if (session.exit) return;
    session.exit = exit;
    log.info(`${labelOf(session)} exited (code ${exit.code}, signal ${exit.signal ?? 'none'})`);
    // One that ended by itself stays, so that its end can be seen.
    if (session.closing || isDisposed) sessions.delete(session.sessionId);
    options.onExit(session.sessionId, exit);
    tellHand(session);
  }

  /**
   * The shell has ended, but what passes on its input waits for another key. Where the system takes the device away with
   * the terminal, that tells at once; elsewhere only the list of programs does.
   */
  function reconcileWhileNeeded() {
    if (isDisposed || reconcileIntervalMs <= 0) return;
    stopReconciling();
    let sinceList = 0;
    const look = () => {
      const live = [...sessions.values()].filter(isLive);
      if (live.length === 0) return;
      sinceList += DEVICE_LOOK_MS;
      const isDue = sinceList >= reconcileIntervalMs;
      if (isDue) sinceList = 0;
      for (const session of live) endOldWait(session);
      for (const session of live) if (session.tty && (isDue || !existsSync(session.tty))) void endIfShellEnded(session);
      stopReconciling = clock.after(DEVICE_LOOK_MS, look);
    };
    stopReconciling = clock.after(DEVICE_LOOK_MS, look);
  }

  /** It may have gone on elsewhere, and the person's program may run for days. */
  function endOldWait(session: TerminalSession) {
    const isLineLeft = session.waitsFor === 'line' && !session.takeover.line.isEmpty;
    if (!session.waitsFor || isLineLeft || passedSince(clock, session.refusedAt) < ASKS_AGAIN_MS) return;
    session.waitsFor = null;
    tellHand(session);
  }

  async function endIfShellEnded(session: TerminalSession) {
    const { pid } = session.child;
    if (pid === undefined) return;
    const left = await children(pid).catch(() => []);
    // Of the two that it started, only the one that passes on the input is left.
    if (left.length === 1) session.child.stdin?.end();
  }

  function close(sessionId: string, reason = 'closed'): boolean {
    const session = sessions.get(sessionId);
    if (!session) return false;
    if (session.exit) sessions.delete(sessionId);
    else void terminate(session, reason);
    return true;
  }

  return {
    open,
    resize,
    redraw,
    write,
    close,
    closeForProject(projectId: string, reason = 'project'): number {
      const own = [...sessions.values()].filter(one => one.projectId === projectId);
      for (const { sessionId } of own) close(sessionId, reason);
      return own.length;
    },
    sessionsOf: (projectId: string) => [...sessions.values()].filter(one => one.projectId === projectId).map(viewOf),
    replay(sessionId: string): TerminalOpened | Refusal {
      const session = sessions.get(sessionId);
      if (!session) return refusal('terminal_session_not_found', 'This terminal session no longer exists.');
      return { success: true, session: viewOf(session), replay: session.buffer.text() };
    },
    /** While whoever shows it is behind, the shell has to wait with its output. */
    holdOutput(sessionId: string, isHeld: boolean): void {
      const session = sessions.get(sessionId);
      if (!session || session.closing) return;
      for (const stream of [session.child.stdout, session.child.stderr]) {
        if (isHeld) stream?.pause();
        else stream?.resume();
      }
    },
    hasEnded: (sessionId: string) => Boolean(sessions.get(sessionId)?.exit),
    reportsMouse: (sessionId: string) => sessions.get(sessionId)?.reportsMouse === true,
    /** The keys that move within a line do nothing there. */
    hasNoLine(sessionId: string): boolean {
      const session = sessions.get(sessionId);
      if (!session) return false;
      const { line } = session.takeover;
      return line.isEmpty && isShellPrompt(rowOf(session));
    },
    asksForSecret(sessionId: string): boolean {
      const session = sessions.get(sessionId);
      return session !== undefined && asksForSecret(session);
    },
    safeRootFor,
    isRootThere,
    folderDisplayFor(projectId: string): string | null {
      const root = safeRootFor(projectId);
      return root && displayPath(root, context().home);
    },

    /** What is written there would be a command for this computer, and no input of a program. */
    async isAtPrompt(session: TerminalSession): Promise<boolean> {
      if (session.takeover.isLocked) return false;
      const front = await lookInFront(session);
      const row = rowOf(session);
      return front?.is === 'shell' && waitsForCommand({ front, row }) && !goesOn(session.takeover.line, row);
    },

    /** For the assistant's side of it, which lies beside this. */
    turnOf,
    beginOwnLine,
    letWait,
    sessions,
    writeTo,
    tellHand,
    isAnswered,
    /** Also for what has only just come, and may be no question. */
    isKeptOut: (session: TerminalSession): boolean => session.takeover.isLocked || asksForSecret(session),

    /** Resolves once no program of any terminal is left. */
    async dispose(): Promise<void> {
      isDisposed = true;
      stopReconciling();
      for (const session of [...sessions.values()]) {
        if (session.exit) sessions.delete(session.sessionId);
        else void terminate(session, 'app_quit');
      }
      await Promise.all(endings);
    },
  };
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Null when there is no room for it. */
function privateFolder(): string | null {
  try {
    return mkdtempSync(join(tmpdir(), 'veskbrell-terminal-'));
  } catch {
    return null;
  }
}
