/**
 * Owns the Local Runner: starts it or takes up one that is there, watches it, starts it again, and ends it. Whatever
 * takes time happens in turns, one after the other, and each turn ends early when the Runner is to stop.
 */
import type { RunnerKeyLine } from '../../../core-contracts/runner/protocol.ts';
import { type Cancel, type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type { RunnerEventIntake } from '../connection/eventIntake.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import type { LocalRunnerPairing } from '../connection/hostPairing.ts';
import { LocalRunnerRpcClient, type RunnerCloseReason } from '../connection/rpcClient.ts';
import type { HelloFacts, RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';
import type { SocketVerdict } from '../connection/socketSecurity.ts';
import type { CodeDigestResult } from '../install/codeDigest.ts';
import type { InstallResolution, LocalRunnerInstall } from '../install/install.ts';
import type { LocalRunnerPaths } from '../install/privatePaths.ts';
import { dismissEarlier, tryAdopt } from './adoptRunner.ts';
import { type HealthWatch, watchHealth } from './health.ts';
import {
  LOCAL_RUNNER_HOST_TIMINGS,
  type LocalRunnerHostTimings,
  type LocalRunnerLifecycle,
  localRunnerRestartDelayMs,
  STALE_UNHEALTHY,
  staysRefused,
} from './lifecycle.ts';
import { createOldRunner, type OldRunnerOptions } from './oldRunner.ts';
import type { ProcessEnd, RunnerProcess } from './runnerProcess.ts';
import { spawnRunner } from './spawnRunner.ts';

/** Why a connection ended. */
export type DisconnectReason = 'runner_disconnected' | 'runner_stopped' | 'app_quit';

export interface LocalRunnerHostOptions {
  featureEnabled: boolean;
  resolveInstall(): Promise<InstallResolution>;
  /** Throws an error with a code. */
  preparePaths(): LocalRunnerPaths;
  codeDigest(install: LocalRunnerInstall): Promise<CodeDigestResult>;
  /** Before each start of a new one, which reads its configuration then. */
  beforeSpawn(paths: LocalRunnerPaths): void;
  env: NodeJS.ProcessEnv;
  extraEnv(): Readonly<Record<string, string>>;
  coreUrl: string;
  pairing: LocalRunnerPairing | null;
  /** Core's key for approvals from elsewhere, for a Runner that takes it at its start. */
  coreApprovalKey(install: LocalRunnerInstall): RunnerKeyLine['coreApprovalKey'] | null;
  readToken(dataDir: string): string | null;
  appVersion: string;
  /** What this computer can answer the Runner beside what all can. */
  hostFeatures?(): readonly string[];
  deviceId(): string;
  intake: RunnerEventIntake;
  /** Answers what the Runner asks. */
  answer(connection: RunnerConnection, method: string, params: unknown): Promise<unknown>;
  /** Takes what it tells beside its events. */
  notified(connection: RunnerConnection, method: string, params: unknown): void;
  /** Comes before anything else that is said on a new connection: the end of a session that nobody could hear. */
  firstOnConnection(connection: RunnerConnection): Promise<unknown>;
  /** What has to be known before the Runner can ask Core for anything. */
  beforeSigner?(connection: RunnerConnection): Promise<unknown>;
  /** Each answer to a health check. */
  healthAnswered(answer: unknown): void;
  changed(): void;
  processCommand?: OldRunnerOptions['processCommand'];
  timings?: Partial<LocalRunnerHostTimings>;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

const STARTS: readonly LocalRunnerLifecycle[] = ['starting', 'restarting'];
/** A quit waits no longer for each answer of a Runner that it has yet to reach. */
const QUIT_ANSWER_MS = 700;

type Adopted = { pid: number | null; isLegacy: boolean };

export class LocalRunnerHost implements RunnerLink {
  readonly #options: LocalRunnerHostOptions;
  readonly #timings: LocalRunnerHostTimings;
  readonly #clock: Clock;
  readonly #log: Pick<Log, 'info' | 'warn'>;

  #lifecycle: LocalRunnerLifecycle = 'stopped';
  #detail: string | null = null;
  #install: LocalRunnerInstall | null = null;
  #paths: LocalRunnerPaths | null = null;
  #socket: SocketVerdict | null = null;

  #connection: RunnerConnection | null = null;
  #health: HealthWatch | null = null;
  /** Started by this process. It stays here until it has ended, also when it should have long ago. */
  #process: RunnerProcess | null = null;
  /** Makes room for the next one, so its end is no failure. */
  #leaving: RunnerProcess | null = null;
  #adopted: Adopted | null = null;

  #restarts = 0;
  #coldStartFailures = 0;
  #restartTimer: Cancel | null = null;
  #nextRestartAt: number | null = null;

  #isStopping = false;
  #hasQuit = false;
  readonly #inTurn = createWorkInTurn<'runner'>();
  readonly #turns = new Set<AbortController>();
  #starting: Promise<void> | null = null;
  #restarting: Promise<void> | null = null;

  readonly #connected;
  readonly #ready = new Set<(connection: RunnerConnection) => unknown>();
  readonly #disconnected;

  constructor(options: LocalRunnerHostOptions) {
    this.#options = options;
    this.#timings = { ...LOCAL_RUNNER_HOST_TIMINGS, ...options.timings };
    this.#clock = options.clock ?? systemClock;
    this.#log = options.log;
    const failed = (error: unknown) => this.#log.warn(`A Local Runner service failed: ${messageOf(error)}`);
    this.#connected = createListeners<[RunnerConnection]>(failed);
    this.#disconnected = createListeners<[DisconnectReason]>(failed);
  }

  current = () => this.#connection;
  onConnected = (listener: (connection: RunnerConnection) => void) => this.#connected.add(listener);
  onDisconnected = (listener: (reason: DisconnectReason) => void) => this.#disconnected.add(listener);
  /** Awaited once its events flow and before the window hears that all is there: what is read at each connection. */
  onReady(listener: (connection: RunnerConnection) => unknown): () => void {
    this.#ready.add(listener);
    return () => void this.#ready.delete(listener);
  }

  get isStopping(): boolean {
    return this.#isStopping;
  }

  get timings(): LocalRunnerHostTimings {
    return this.#timings;
  }

  facts() {
    const connection = this.#connection;
    return {
      featureEnabled: this.#options.featureEnabled,
      lifecycle: this.#lifecycle,
      detail: this.#detail,
      install: this.#install,
      paths: this.#paths,
      connection,
      pid: this.#process?.pid ?? this.#adopted?.pid ?? null,
      adopted: this.#adopted?.pid != null,
      restarts: this.#restarts,
      nextRestartAt: this.#nextRestartAt,
      socketSecure: this.#socket?.secure ?? null,
      codeDigestCheck: connection && (this.#adopted ? ('matched' as const) : ('spawned' as const)),
    };
  }

  /** Never fails. Who asks during a start gets the same one. */
  start(): Promise<void> {
    if (this.#hasQuit) return Promise.resolve();
    if (this.#starting) return this.#starting;
    const starting = this.#turn(signal => {
      this.#isStopping = false;
      return this.#startOnce(signal);
    }).finally(() => {
      if (this.#starting === starting) this.#starting = null;
    });
    this.#starting = starting;
    return starting;
  }

  /** As the person asks for it: whatever went wrong before is forgotten. */
  restart(): Promise<void> {
    if (this.#starting && STARTS.includes(this.#lifecycle)) return this.#starting;
    this.#restarting ??= this.stop('user_restart')
      .then(() => {
        this.#coldStartFailures = 0;
        return this.start();
      })
      .finally(() => {
        this.#restarting = null;
      });
    return this.#restarting;
  }

  async checkHealth(): Promise<void> {
    await this.#health?.check();
  }

  /** Resolves when the Runner has left, or was asked in every way to. */
  stop(reason: string): Promise<void> {
    this.#interrupt();
    return this.#inTurn('runner', async () => {
      const { rpc } = this.#connection ?? {};
      this.#dropConnection('runner_stopped');
      rpc?.notify('runner.shutdown', { reason });
      rpc?.close();
      const [process, adopted] = [this.#process, this.#adopted];
      if (process && !(await this.#hasEndedWithin(process, this.#timings.shutdownGraceMs))) {
        process.terminate();
        await this.#hasEndedWithin(process, this.#timings.shutdownGraceMs);
      }
      if (adopted) {
        const oldRunner = this.#oldRunner();
        await oldRunner?.signalForeignRunner(adopted.pid, 'adopted');
        // Or the next start would take it up while it leaves.
        await oldRunner?.waitUntilGone(2 * this.#timings.shutdownGraceMs);
      }
      this.#adopted = null;
      this.#set('stopped', reason);
    });
  }

  /**
   * At once, and for good. A Runner that the next start can take up again goes on when the application is restarted.
   * Resolves when all that is to be sent was sent.
   */
  async shutdownForQuit({ signal: given, keepAlive, keepOnSignal }: QuitChoice): Promise<void> {
    if (this.#hasQuit) return;
    this.#hasQuit = true;
    this.#interrupt();
    const signal = given?.slice(0, 16) ?? '';
    const { rpc } = this.#connection ?? {};
    // One that has not come up yet has no work to go on with, and if it never does, it would keep the next one out.
    const isUp = this.#connection !== null;
    const isManaged = this.#process !== null || this.#adopted?.pid != null;
    const restarted = !keepAlive && signal !== '' && keepOnSignal && isUp && isManaged;
    const reattachable = this.reattachableNextSession();
    const pid = this.#process?.pid ?? this.#adopted?.pid ?? 'unknown';
    this.#dropConnection('app_quit');
    if ((keepAlive && isUp) || (restarted && reattachable)) {
      rpc?.close();
      this.#process?.release();
      this.#log.info(
        keepAlive
          ? 'Local Runner kept running after quit (keep-alive).'
          : `Local Runner kept running: the app was stopped by ${signal} (restart), the next session re-attaches it as host (pid ${pid}).`,
      );
      return;
    }
    if (restarted) {
      const why = this.#options.pairing?.reason ?? 'pairing_not_wired';
      this.#log.info(
        `Local Runner stopped with the app (${signal}): pairing is per session (${why}), the next session could not re-attach it.`,
      );
    }
    rpc?.notify('runner.shutdown', { reason: 'app_quit' });
    rpc?.close();
    if (this.#process) this.#process.terminate();
    else if (this.#adopted) await this.#oldRunner()?.signalForeignRunner(this.#adopted.pid, 'adopted');
    else if (!keepAlive && !(signal !== '' && keepOnSignal && reattachable)) await this.#dismissEarlier();
  }

  /** A quit right after the start comes before a Runner that was kept was taken up. It would go on without anybody. */
  async #dismissEarlier(): Promise<void> {
    const hasYetToLook = this.#detail === null || STARTS.includes(this.#lifecycle);
    if (!this.#options.featureEnabled || !hasYetToLook) return;
    try {
      this.#paths ??= this.#options.preparePaths();
      const { socketPath } = this.#paths;
      const { connect } = this.#connectTo(socketPath);
      const proof = { ...this.#proof(this.#install?.mode ?? 'packaged'), timeoutMs: QUIT_ANSWER_MS };
      await dismissEarlier({ socketPath, proof, connect, oldRunner: this.#oldRunner()! });
    } catch (error) {
      this.#log.info(
        `No Local Runner from an earlier session was reached at quit (${codeOfFailure(error, 'unknown')}).`,
      );
    }
  }

  reattachableNextSession(): boolean {
    const isLegacy = this.#adopted?.isLegacy === true;
    return this.#options.pairing?.mode === 'secure_storage' || (isLegacy && this.#install?.mode === 'dev');
  }

  /** Every wait and every way to a next start gives up. */
  #interrupt() {
    this.#isStopping = true;
    this.#starting = null;
    this.#clearRestart();
    for (const turn of this.#turns) turn.abort();
  }

  #set(lifecycle: LocalRunnerLifecycle, detail: string | null = null) {
    if (lifecycle === this.#lifecycle && detail === this.#detail) return;
    this.#lifecycle = lifecycle;
    this.#detail = detail;
    this.#log.info(`Local Runner ${lifecycle}${detail === null ? '' : ` (${detail})`}`);
    this.#options.changed();
  }

  #turn(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const turn = new AbortController();
    this.#turns.add(turn);
    return this.#inTurn('runner', async () => {
      try {
        if (!turn.signal.aborted) await work(turn.signal);
      } catch (error) {
        // A fault of ours must not leave the window with "starting" for ever.
        this.#log.warn(`Local Runner start failed: ${messageOf(error)}`);
        if (!turn.signal.aborted) this.#scheduleRestart(codeOfFailure(error, 'runner_start_failed'));
      } finally {
        this.#turns.delete(turn);
      }
    });
  }

  async #startOnce(signal: AbortSignal): Promise<void> {
    const options = this.#options;
    if (!options.featureEnabled) return this.#set('stopped', 'feature_disabled');
    if (this.#connection && this.#lifecycle === 'running') return;

    this.#set(this.#restarts > 0 ? 'restarting' : 'starting');
    const found = await options.resolveInstall();
    if (signal.aborted) return;
    this.#install = found.ok ? found.install : null;
    if (!found.ok) return this.#notInstalled(found);
    try {
      this.#paths = options.preparePaths();
    } catch (error) {
      return this.#set('stopped', codeOfFailure(error, 'runner_paths_unavailable'));
    }
    if (this.#process) {
      this.#leaving = this.#process;
      const hasEnded = await this.#endOwn(this.#process, signal);
      this.#leaving = null;
      if (!hasEnded) return;
    }
    if (signal.aborted || (await this.#adopt(found.install, this.#paths, signal))) return;
    if (!signal.aborted) await this.#spawn(found.install, this.#paths, signal);
  }

  #notInstalled({ code, reason }: Extract<InstallResolution, { ok: false }>) {
    if (code === 'unsupported_platform') return this.#set('unsupported_platform', code);
    if (code === 'runner_not_installed') return this.#set('not_installed', code);
    this.#log.warn(`Local Runner not started: bundled runtime integrity check failed (${reason}).`);
    this.#set('stopped', code);
  }

  /** True when nothing is left to start, or nothing may be. */
  async #adopt(install: LocalRunnerInstall, { socketPath }: LocalRunnerPaths, signal: AbortSignal): Promise<boolean> {
    const { codeDigest } = this.#options;
    const oldRunner = this.#oldRunner()!;
    const link = this.#connectTo(socketPath);
    const adoption = await tryAdopt(
      {
        socketPath,
        install,
        oldRunner,
        connect: link.connect,
        timings: this.#timings,
        log: this.#log,
        proof: this.#proof(install.mode),
        codeDigest: () => codeDigest(install),
      },
      signal,
    );
    this.#socket = adoption.socket ?? this.#socket;
    if (adoption.kind === 'clear') return false;
    if (adoption.kind === 'blocked') {
      if (!signal.aborted) this.#set('stopped', adoption.detail);
      return true;
    }
    if (signal.aborted) {
      // Left as it is: whoever stops here deals with it when it is known.
      adoption.rpc.close();
      return true;
    }
    this.#adopted = { pid: adoption.hello.pid, isLegacy: adoption.isLegacy };
    this.#use(link.establish(adoption.hello));
    return true;
  }

  async #spawn(install: LocalRunnerInstall, paths: LocalRunnerPaths, signal: AbortSignal): Promise<void> {
    const { env, coreUrl } = this.#options;
    this.#options.beforeSpawn(paths);
    const link = this.#connectTo(paths.socketPath);
    const outcome = await spawnRunner(
      {
        install,
        paths,
        coreUrl,
        env,
        extraEnv: this.#options.extraEnv(),
        coreApprovalKey: this.#options.coreApprovalKey(install),
        proof: this.#proof(install.mode),
        connect: link.connect,
        timings: this.#timings,
        clock: this.#clock,
        log: this.#log,
        started: process => {
          this.#process = process;
          this.#adopted = null;
          void process.ended.then(end => this.#processEnded(process, end));
        },
      },
      signal,
    );
    this.#socket = outcome.socket ?? this.#socket;
    if (signal.aborted) return;
    if (outcome.kind === 'refused') {
      // It may have ended already, as if it had only failed.
      this.#clearRestart();
      return this.#set(outcome.lifecycle, outcome.detail);
    }
    if (outcome.kind === 'failed') return this.#scheduleRestart(outcome.reason);
    if (outcome.kind === 'over') return;
    this.#use(link.establish(outcome.hello));
  }

  #proof(installMode: LocalRunnerInstall['mode']) {
    const { pairing, appVersion, readToken } = this.#options;
    return {
      installMode,
      pairing,
      appVersion,
      timeoutMs: this.#timings.healthTimeoutMs,
      hostFeatures: this.#options.hostFeatures?.() ?? [],
      readToken: () => this.#paths && readToken(this.#paths.dataDir),
    };
  }

  /** Connections to one socket, of which the last becomes the host's once the Runner has proven itself. */
  #connectTo(socketPath: string) {
    let rpc: LocalRunnerRpcClient | null = null;
    let connection: RunnerConnection | null = null;
    const isCurrent = () => connection !== null && this.#connection === connection;
    return {
      connect: async () => {
        rpc = await LocalRunnerRpcClient.connect({
          socketPath,
          onRequest: async (method, params) => {
            if (!connection || !isCurrent()) throw hostError('host_not_connected');
            return this.#options.answer(connection, method, params);
          },
          onNotification: (method, params) => {
            if (!connection || !isCurrent()) return;
            if (!this.#options.intake.take(connection, method, params)) {
              this.#options.notified(connection, method, params);
            }
          },
          onClose: reason => {
            if (isCurrent()) this.#connectionLost(reason);
          },
        });
        return rpc;
      },
      establish(hello: HelloFacts): RunnerConnection {
        connection = { rpc: rpc!, hello, unsupported: new Set(), connectedAt: Date.now() };
        return connection;
      },
    };
  }

  #use(connection: RunnerConnection) {
    const isCurrent = () => this.#connection === connection;
    this.#connection = connection;
    this.#nextRestartAt = null;
    this.#health = watchHealth({
      connection,
      isCurrent,
      timings: this.#timings,
      log: this.#log,
      clock: this.#clock,
      isAdopted: this.#adopted !== null,
      healthy: (answer, connectedForMs) => {
        if (connectedForMs >= this.#timings.stableAfterMs) this.#coldStartFailures = 0;
        this.#options.healthAnswered(answer);
        if (this.#lifecycle === 'degraded') this.#set('running');
      },
      failing: detail => this.#set('degraded', detail),
      dead: () => this.#replace('runner_unhealthy'),
    });
    this.#set('running');
    if (connection.rpc.closed) this.#connectionLost('socket_closed');
    else void this.#begin(connection).catch(error => this.#log.warn(`Local Runner: ${messageOf(error)}`));
  }

  /** All that a new connection begins with. It may be over after each wait. */
  async #begin(connection: RunnerConnection): Promise<void> {
    const { rpc } = connection;
    const timeoutMs = this.#timings.healthTimeoutMs;
    const isCurrent = () => this.#connection === connection;
    await this.#options.firstOnConnection(connection);
    if (!isCurrent()) return;
    this.#connected.tell(connection);
    // An older Runner has neither.
    await this.#options.beforeSigner?.(connection).catch(() => {});
    if (!isCurrent()) return;
    await rpc.request('identity.attachSigner', { deviceId: this.#options.deviceId() }, { timeoutMs }).catch(() => {});
    if (!isCurrent()) return;
    await this.#options.intake.subscribe(connection, timeoutMs);
    if (!isCurrent()) return;
    await Promise.allSettled([...this.#ready].map(async listener => listener(connection)));
    if (!isCurrent()) return;
    await this.#health?.check();
    if (isCurrent()) this.#options.changed();
  }

  #dropConnection(reason: DisconnectReason) {
    const connection = this.#connection;
    this.#health?.stop();
    this.#health = null;
    if (!connection) return;
    // First of all, or the end of the socket would count as the Runner's.
    this.#connection = null;
    this.#options.intake.detach(connection);
    this.#disconnected.tell(reason);
  }

  #connectionLost(reason: RunnerCloseReason) {
    if (this.#isStopping || !this.#connection) return;
    this.#log.warn(`Local Runner connection lost (${reason}).`);
    this.#replace(reason === 'frame_too_large' ? 'runner_protocol_violation' : 'runner_disconnected');
  }

  /** It answers no more, or has hung up: it has to be gone before another one starts. */
  #replace(reason: string) {
    const { rpc } = this.#connection ?? {};
    const [process, adopted] = [this.#process, this.#adopted];
    this.#dropConnection('runner_disconnected');
    if (process) {
      rpc?.close();
      this.#set('restarting', reason);
      // Its end schedules the next start.
      void this.#turn(async signal => void (await this.#endOwn(process, signal)));
    } else if (adopted?.pid != null) {
      void this.#turn(signal => this.#replaceAdopted(adopted, rpc, reason, signal));
    } else {
      rpc?.close();
      this.#adopted = null;
      this.#scheduleRestart(reason);
    }
  }

  async #replaceAdopted(
    adopted: Adopted,
    rpc: LocalRunnerRpcClient | undefined,
    reason: string,
    signal: AbortSignal,
  ): Promise<void> {
    const pid = adopted.pid ?? 'unknown';
    this.#log.info(
      `Local Runner re-attached from an earlier session is not healthy (${reason}); stopping it (pid ${pid}) and starting a fresh one.`,
    );
    this.#set('restarting', reason);
    rpc?.notify('runner.shutdown', { reason: 'host_replaces_unhealthy' });
    rpc?.close();
    const askedMs = 2 * this.#timings.shutdownGraceMs;
    const why = await this.#oldRunner()!.staysFor(adopted.pid, 'unhealthy', askedMs, signal);
    if (signal.aborted) return;
    this.#adopted = null;
    if (why === null) return this.#startOnce(signal);
    this.#log.warn(
      `An unhealthy Local Runner from an earlier session (pid ${pid}) is still running and was not replaced; no second Runner is started.`,
    );
    this.#set('stopped', STALE_UNHEALTHY);
  }

  /** False when it hangs so badly that it can't even end. Should it end one day, the next one starts. */
  async #endOwn(process: RunnerProcess, signal: AbortSignal): Promise<boolean> {
    process.terminate();
    const { shutdownGraceMs, staleRunnerExitMs } = this.#timings;
    if (await this.#hasEndedWithin(process, Math.max(2 * shutdownGraceMs, staleRunnerExitMs), signal)) return true;
    if (signal.aborted) return false;
    this.#log.warn(`Local Runner (pid ${process.pid}) does not end; no second Runner is started.`);
    this.#set('stopped', STALE_UNHEALTHY);
    return false;
  }

  async #hasEndedWithin(process: RunnerProcess, ms: number, signal?: AbortSignal): Promise<boolean> {
    const over = new AbortController();
    const stop = () => over.abort();
    signal?.addEventListener('abort', stop);
    await Promise.race([process.ended, pause(this.#clock, ms, over.signal)]);
    over.abort();
    signal?.removeEventListener('abort', stop);
    return process.hasEnded;
  }

  #processEnded(process: RunnerProcess, { code, signal, error }: ProcessEnd) {
    if (this.#process !== process) return;
    this.#process = null;
    if (this.#leaving === process) return;
    const { rpc } = this.#connection ?? {};
    this.#dropConnection('runner_disconnected');
    rpc?.close();
    if (this.#isStopping || this.#lifecycle === 'incompatible' || this.#lifecycle === 'crash_loop') return;
    if (this.#lifecycle === 'stopped' && staysRefused(this.#detail)) return;
    const ms = Math.round(performance.now() - process.startedAt);
    this.#log.warn(`Local Runner exited (code=${code} signal=${signal}) after ${ms} ms`);
    if (error !== null) this.#scheduleRestart(codeOfFailure({ code: error }, 'runner_spawn_failed'));
    else if (signal) this.#scheduleRestart('runner_killed');
    else this.#scheduleRestart(code === 3 ? 'runner_already_running' : 'runner_exited');
  }

  #scheduleRestart(reason: string) {
    if (this.#isStopping || this.#restartTimer) return;
    this.#coldStartFailures++;
    if (this.#coldStartFailures >= this.#timings.crashLoopThreshold) {
      this.#nextRestartAt = null;
      this.#set('crash_loop', reason);
      return;
    }
    const delay = localRunnerRestartDelayMs(this.#coldStartFailures);
    this.#restarts++;
    this.#nextRestartAt = this.#clock.now() + delay;
    this.#restartTimer = this.#clock.after(delay, () => {
      this.#clearRestart();
      void this.start();
    });
    this.#set('restarting', reason);
  }

  #clearRestart() {
    this.#restartTimer?.();
    this.#restartTimer = null;
    this.#nextRestartAt = null;
  }

  #oldRunner() {
    if (!this.#paths) return null;
    const { processCommand } = this.#options;
    return createOldRunner({
      socketPath: this.#paths.socketPath,
      timings: this.#timings,
      log: this.#log,
      clock: this.#clock,
      ...(processCommand && { processCommand }),
    });
  }
}

export interface QuitChoice {
  /** The one that ended the application: then it is restarted, not quit by a person. */
  signal?: string | null;
  /** The person's own setting. */
  keepAlive: boolean;
  keepOnSignal: boolean;
}
