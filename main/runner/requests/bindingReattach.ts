/** The Runner lost the attachment of a folder, and asks who bound it to attach it again. */
import type { HostRequestOf, HostResponseCode, HostResponseV1 } from '../../../core-contracts/runner/hostRequest.ts';
import type { Log } from '../../../shared/log.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';

export const BINDING_REATTACH_GUARDS = Object.freeze({
  windowMs: 10 * 60_000,
  perRootLimit: 3,
  maxConcurrent: 2,
  attachTimeoutMs: 30_000,
});

/** Of a bound folder, what decides whether it may be attached. */
export interface ReattachedFolder {
  ownerKey?: string;
  ownerNodeId: string | null;
  storageLocation: 'device' | 'cloud' | null;
  coreRegistration: { state: string; code: string | null; currentGeneration: number | null };
  workspaceBindingId: string | null;
  generation: number;
  projectId: string | null;
}

export interface BindingReattachOptions {
  link: Pick<RunnerLink, 'current'>;
  records: {
    hostRecord(rootId: string): ReattachedFolder | null;
    /** Null for a folder that is no longer bound: it stays so. */
    change(
      rootId: string,
      changes: { attached: true; coreRegistration: { state: 'registered'; code: null; currentGeneration: null } },
    ): object | null;
    emitBindings(): void;
  };
  /** Names the signed-in account; null while nobody is. */
  ownerKey(): string | null;
  deviceNodeId(): string | null;
  log: Pick<Log, 'info'>;
  /** A clock that never goes back. */
  now?: () => number;
  guards?: typeof BINDING_REATTACH_GUARDS;
}

/** Enough to tell folders apart in a log. */
export const shortRoot = (rootId: string): string => `${rootId.slice(0, 19)}…`;

type Outcome = { code: HostResponseCode } | 'attached';
type Request = HostRequestOf<'binding.reattach'>;

export function createBindingReattach(options: BindingReattachOptions) {
  const { link, records, ownerKey, deviceNodeId, log } = options;
  const { now = () => performance.now(), guards = BINDING_REATTACH_GUARDS } = options;
  const reattachAttempts = new Map<string, number[]>();
  const reattachInflight = new Map<string, { of: string; outcome: Promise<Outcome> }>();

  function refusalOf({ rootId, workspaceBindingId, bindingGeneration }: Request['args']): string | null {
    const record = records.hostRecord(rootId);
    if (!record) return 'no_local_record';
    const reasons: [isSo: boolean, reason: string][] = [
      [ownerKey() === null || record.ownerKey !== ownerKey(), 'other_identity'],
      [deviceNodeId() === null || record.ownerNodeId !== deviceNodeId(), 'other_device'],
      [record.storageLocation !== 'device', 'not_device_binding'],
      [record.coreRegistration.state !== 'registered', 'not_registered'],
      [record.workspaceBindingId !== workspaceBindingId, 'binding_id_mismatch'],
      [record.generation !== bindingGeneration, 'generation_mismatch'],
      [!record.projectId, 'no_project'],
    ];
    return reasons.find(([isSo]) => isSo)?.[1] ?? null;
  }

  async function runBindingReattach(args: Request['args']): Promise<Outcome> {
    const { rootId, workspaceBindingId } = args;
    const root = shortRoot(rootId);
    const refusal = refusalOf(args);
    if (refusal) {
      log.info(`Local Runner binding re-attach refused for ${root} (${refusal}).`);
      return { code: 'app_target_not_owned' };
    }
    const failed = (code: string): Outcome => {
      log.info(`Local Runner binding re-attach for ${root} failed (${code}).`);
      return { code: 'app_source_unavailable' };
    };
    const connection = link.current();
    if (!connection || connection.rpc.closed) return failed('runner_not_connected');
    const { projectId, ownerNodeId, generation } = records.hostRecord(rootId)!;
    const params = { rootId, workspaceBindingId, projectId, ownerNodeId };
    try {
      await connection.rpc.request('binding.attach', params, { timeoutMs: guards.attachTimeoutMs });
    } catch (error) {
      return failed(codeOfFailure(error, 'attach_failed'));
    }
    const coreRegistration = { state: 'registered', code: null, currentGeneration: null } as const;
    // While the Runner was at it the person may have unbound the folder, moved it, or signed out.
    if (refusalOf(args) || !records.change(rootId, { attached: true, coreRegistration })) {
      return { code: 'app_target_not_owned' };
    }
    records.emitBindings();
    log.info(`Local Runner binding re-attached for ${root} (generation ${generation}, on the Runner's request).`);
    return 'attached';
  }

  /** Guards against a Runner that asks in a circle. Who asks again for the same gets the answer of the first. */
  function start(args: Request['args']): Promise<Outcome> | Outcome {
    const { rootId } = args;
    const of = `${args.workspaceBindingId} ${args.bindingGeneration}`;
    const running = reattachInflight.get(rootId);
    if (running?.of === of) return running.outcome;
    const refused = (why: string): Outcome => {
      log.info(`Local Runner binding re-attach refused for ${shortRoot(rootId)} (${why}).`);
      return { code: 'app_source_unavailable' };
    };
    const recent = (reattachAttempts.get(rootId) ?? []).filter(at => now() - at < guards.windowMs);
    reattachAttempts.set(rootId, recent);
    if (recent.length >= guards.perRootLimit) {
      return refused(`rate_limited: ${recent.length} attempts in ${guards.windowMs / 1000} s`);
    }
    if (reattachInflight.size >= guards.maxConcurrent) return refused(`busy: ${reattachInflight.size} in flight`);
    recent.push(now());
    const outcome = runBindingReattach(args).finally(() => {
      if (reattachInflight.get(rootId)?.outcome === outcome) reattachInflight.delete(rootId);
    });
    reattachInflight.set(rootId, { of, outcome });
    return outcome;
  }

  return async function startBindingReattach({ requestId, args }: Request): Promise<HostResponseV1> {
    const outcome = await start(args);
    return outcome === 'attached'
      ? { requestId, ok: true, result: { attached: true } }
      : { requestId, ok: false, code: outcome.code };
  };
}
