/** Runs commands in bound folders, for real, and looks at what they did there. */
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { ruleText, sanitizePermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { approvalsOf } from '../approvals/approvals.ts';
import { fullAccessOf } from '../approvals/fullAccess.ts';
import { WHOLE_FOLDER } from '../approvals/taskScopes.ts';
import { journalOf, putFile } from '../changes/journal.ts';
import { type BoundFolder, foldersOf, listFiles, sha256 } from '../folders/folders.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { startedBy } from '../started.ts';
import { type FileBatch, heldWorkOf, newId } from './held.ts';
import { runAsAdministrator } from './privileged.ts';
import { signInOnServer } from './ssh.ts';

/** So many deletions at once are put back and asked about. */
const BULK_DELETION = 5;
/** A command that names the home wants out of the sandbox. */
const LEAVES_FOLDER = /(?:^|[\s"'=])~\//;
/** These files decide what runs on this computer. */
const EXEC_CONFIG = /^(?:\.vscode\/tasks\.json|\.npmrc|\.envrc)$/;
const OUTPUT_FOLDER = /^(?:dist|build|out)\//;
const OUTPUT_LIMIT = 64 * 1024;

type Contents = Map<string, Buffer>;
const contentsOf = (root: string): Contents =>
  new Map(listFiles(root).map(({ path }) => [path, readFileSync(join(root, path))]));

interface Difference {
  path: string;
  was: Buffer | null;
  is: Buffer | null;
}
const differences = (before: Contents, after: Contents): Difference[] =>
  [...new Set([...before.keys(), ...after.keys()])]
    .map(path => ({ path, was: before.get(path) ?? null, is: after.get(path) ?? null }))
    .filter(({ was, is }) => !(was && is && was.equals(is)));
const kindOf = ({ was, is }: Difference) => (was === null ? 'created' : is === null ? 'deleted' : 'modified');

type Commands = ReturnType<typeof openCommands>;
const opened = new WeakMap<Runner, Commands>();
/** For every subject that runs commands. */
export function commandsOf(runner: Runner): Commands {
  const commands = opened.get(runner) ?? openCommands(runner);
  opened.set(runner, commands);
  return commands;
}

function openCommands(runner: Runner) {
  const folders = foldersOf(runner);
  const journal = journalOf(runner);
  const approvals = approvalsOf(runner);
  const held = heldWorkOf(runner);
  const fullAccess = fullAccessOf(runner);
  const now = () => new Date().toISOString();

  /** By run. */
  const running = new Map<string, { view(): JsonRecord; stop(): void }>();
  runner.beforeEnd(() => {
    for (const { stop } of running.values()) stop();
  });

  const programs = startedBy(runner);
  function start(argv: string[], cwd: string, runId: string, params: JsonRecord) {
    const processId = newId('runner_process');
    const printed = { stdout: '', stderr: '' };
    return new Promise<JsonRecord>(done => {
      const timeout = Number(params['timeoutMs'] ?? 600_000);
      const child = spawn(argv[0] as string, argv.slice(1), { cwd, timeout, detached: true });
      if (child.pid) child.once('exit', programs.note(child.pid));
      running.set(runId, {
        view: () => ({ processId, runId, state: 'running', exitCode: null, signal: null, ...printed }),
        stop() {
          try {
            // With all that it has started.
            if (child.pid) process.kill(-child.pid);
          } catch {
            // It has ended meanwhile.
          }
        },
      });
      const { taskRunId } = params;
      if (taskRunId !== undefined) {
        runner.report({ kind: 'process.started', runId, commandId: runId, payload: { processId, taskRunId } });
      }
      const limit = Number(params['outputLimitBytes'] ?? OUTPUT_LIMIT);
      for (const stream of ['stdout', 'stderr'] as const) {
        child[stream].setEncoding('utf8').on('data', (text: string) => {
          printed[stream] = (printed[stream] + text).slice(-limit);
          runner.report({ kind: 'process.output', runId, payload: { processId, stream, text } });
        });
      }
      child.on('error', () =>
        done({ processId, runId, state: 'spawn_failed', exitCode: null, signal: null, ...printed }),
      );
      child.on('close', (exitCode, signal) =>
        done({ processId, runId, state: 'exited', exitCode, signal, ...printed, truncated: false }),
      );
    }).finally(() => running.delete(runId));
  }

  /** Puts back what must not simply stand, and notes the rest. */
  function takeIn(folder: BoundFolder, runId: string, title: string, changes: Difference[]) {
    const { rootId } = folder;
    const deleted = changes.filter(({ is }) => is === null);
    const bulk = deleted.length >= BULK_DELETION ? deleted : [];
    const config = changes.filter(({ path }) => EXEC_CONFIG.test(path));
    const back = [...bulk, ...config];
    for (const { path, was } of back) putFile(folder, path, was);

    if (bulk.length > 0) {
      const paths = bulk.map(({ path }) => path);
      const revisions = Object.fromEntries(bulk.map(({ path, was }) => [path, sha256(was ?? '')]));
      const batch = { batchId: newId('held_deletions'), rootId, runId, paths, revisions };
      held.set('deletions', [
        ...held.get('deletions'),
        { ...batch, listDigest: sha256(paths.join('\n')), createdAt: now() },
      ]);
      runner.report({
        kind: 'source_write.deletions_held',
        runId,
        payload: { rootId, batchId: batch.batchId, count: paths.length },
      });
    }
    for (const { path, was, is } of config) {
      const [before, after] = [was, is].map(content => journal.keep(content));
      const proposal = { proposalId: newId('protected_proposal'), rootId, runId, path, rule: 'exec_config' };
      held.set('proposals', [
        ...held.get('proposals'),
        { ...proposal, before: before ?? null, after: after ?? null, createdAt: now() },
      ]);
      runner.report({ kind: 'exec_config.held', runId, payload: { rootId, path, proposalId: proposal.proposalId } });
    }
    const stand = changes.filter(change => !back.includes(change));
    for (const { path, was, is } of stand) journal.note(folder, { runId, title }, path, was, is);

    const candidates = new Set(stand.flatMap(({ path }) => (OUTPUT_FOLDER.test(path) ? [path.split('/')[0]] : [])));
    const known = new Set(held.get('outputs').flatMap(output => (output.rootId === rootId ? [output.path] : [])));
    const payload = {
      rootId,
      mode: 'covered',
      changes: stand.map(change => ({ path: change.path, kind: kindOf(change) })),
      coverage: { recoverable: true, area: 'folder' },
      outputCandidates: [...candidates]
        .filter(path => !known.has(path!))
        .map(path => ({ path, reason: 'named_output' })),
      execConfig: config.map(({ path }) => ({ path, restored: 'restored' })),
    };
    runner.report({ kind: 'source_write.changes', runId, payload });
    return payload;
  }

  /** What happened in a copy comes as a list that the person confirms. */
  function offer(folder: BoundFolder, runId: string, changes: Difference[], taskRunId: unknown) {
    const ops = { created: 'create', modified: 'modify', deleted: 'delete' } as const;
    const items = changes.map(change => ({
      op: ops[kindOf(change)],
      path: change.path,
      before: journal.keep(change.was),
      after: journal.keep(change.is),
    }));
    const listDigest = sha256(JSON.stringify(items));
    const batch: FileBatch = {
      batchId: newId('file_batch'),
      rootId: folder.rootId,
      runId,
      state: 'pending',
      items,
      listDigest,
      bindingDigest: sha256(`${folder.rootId}|${folder.generation}|${listDigest}`),
      createdAt: now(),
      ownerRunId: typeof taskRunId === 'string' ? taskRunId : null,
    };
    held.set('batches', [...held.get('batches'), batch]);
    const { batchId, rootId } = batch;
    runner.report({ kind: 'file_batch.pending', runId, payload: { rootId, batchId, origin: 'isolated_copy' } });
  }

  return {
    running: running as ReadonlyMap<string, { view(): JsonRecord; stop(): void }>,

    /** The parameters are those of `process.run`. */
    async run(params: JsonRecord, runId = newId('local_cmd')): Promise<JsonRecord> {
      const { argv, rootId, cwd, homeCwd, writable } = params;
      if (!Array.isArray(argv) || argv.length === 0) throw new Refusal('process_request_invalid');
      if (params['privilegedChatCommands'] === true) return runAsAdministrator(runner, params);
      const command = argv.join(' ');
      if (rootId === undefined) return start(argv, join(homedir(), String(homeCwd ?? '')), runId, params);

      const folder = folders.find(rootId);
      const { policy, path } = folder;
      if (writable === true && policy.scope === 'read_only') throw new Refusal('policy_denied');
      const suggestedRule = sanitizePermissionRule({ effect: 'allow', match: { kind: 'command', pattern: command } });
      const isRemembered = suggestedRule && policy.rules.some(rule => ruleText(rule) === ruleText(suggestedRule));
      if (policy.approval === 'every_step' && !isRemembered) {
        const question = {
          kind: 'command' as const,
          rootId: folder.rootId,
          runId,
          subject: { summary: command, command, scopeOffer: WHOLE_FOLDER },
          ...(suggestedRule && { suggestedRule }),
        };
        if (!(await approvals.ask(question))) throw new Refusal('approval_denied');
      }
      if (runner.switches().oneShots && LEAVES_FOLDER.test(command)) {
        const oneShot = { command, argv, cwd: path, commandId: runId, operationDigest: sha256(command) };
        const question = { kind: 'escalation' as const, rootId: folder.rootId, runId, subject: {}, oneShot };
        if (!(await approvals.ask({ ...question, oneShot: { ...oneShot, requestedAt: now() } }))) {
          throw new Refusal('approval_denied');
        }
      }
      if (policy.runUnsandboxed && LEAVES_FOLDER.test(command) && !(await fullAccess.mayLeave(folder, runId))) {
        throw new Refusal('sandbox_denied');
      }
      const said = await signInOnServer(runner, command, folder.rootId, runId);
      if (said)
        return { processId: newId('runner_process'), runId, state: 'exited', signal: null, stderr: '', ...said };
      const before = contentsOf(path);
      if (policy.scope !== 'isolated') {
        const result = await start(argv, join(path, String(cwd ?? '')), runId, params);
        return {
          ...result,
          local: { sourceChanges: takeIn(folder, runId, command, differences(before, contentsOf(path))) },
        };
      }
      const copy = mkdtempSync(join(tmpdir(), 'runner-copy-'));
      try {
        const copied = { ...folder, path: copy };
        for (const [name, content] of before) putFile(copied, name, content);
        const result = await start(argv, join(copy, String(cwd ?? '')), runId, params);
        const changes = differences(before, contentsOf(copy));
        if (changes.length > 0) offer(folder, runId, changes, params['taskRunId']);
        return result;
      } finally {
        rmSync(copy, { recursive: true, force: true });
      }
    },
  };
}

export const commandMethods: Subject = runner => {
  const commands = commandsOf(runner);
  runner.announce(
    'process.run.v1',
    'process.run.home_access.v1',
    'process.run.home_scope.v1',
    'process.run.network.v1',
    'process.run.privileged.v1',
  );
  return {
    'process.run': params => commands.run(params),
    'process.stop'({ commandId }) {
      const command = commands.running.get(String(commandId));
      command?.stop();
      return { stopped: command !== undefined };
    },
    'process.taskEnded'({ taskRunId, reason }) {
      const held = heldWorkOf(runner);
      const isOver = (batch: FileBatch) => batch.ownerRunId === taskRunId && batch.state === 'pending';
      const over = held.get('batches').filter(isOver);
      held.set(
        'batches',
        held.get('batches').map(batch => (isOver(batch) ? { ...batch, state: 'expired' } : batch)),
      );
      for (const { batchId, rootId, runId } of over) {
        runner.report({ kind: 'file_batch.expired', runId, payload: { rootId, batchId, reason } });
      }
      return { expired: over.length };
    },
  };
};
