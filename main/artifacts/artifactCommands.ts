/**
 * What the person asked to be done with an artifact on this computer. Core plans it, the person confirms, and the work
 * comes back to this device as tasks. Here each such command is known from its plan to its end.
 */
import { randomBytes } from 'node:crypto';
import { isNativeApprovalSignature } from '../../core-contracts/approvals/approvalReviewContract.ts';
import { artifactGatewayRoutes } from '../../core-contracts/artifacts/routes.ts';
import { commandRoutes } from '../../core-contracts/commands/routes.ts';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { hexId } from '../../core-contracts/ids.ts';
import { type Clock, steadyNow, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { either, isRecord, type JsonRecord, own, record } from '../../shared/reading/read.ts';
import { count, digest, id, like, text } from '../../shared/reading/values.ts';
import type {
  ArtifactVersionRef,
  NativeArtifactCommand,
  NativeArtifactPhase,
  NativeArtifactPlan,
  NativeArtifactRequest,
  NativePackageRequest,
  SavedResult,
  SaveTrouble,
} from '../../window-contract/requests/artifactNative.ts';
import type { CoreRequest } from '../device-node/coreRequest.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { noteFound } from '../shared/platform/lostAnswers.ts';
import { nativePackageRelativePath, safeArtifactFileName } from './artifactNames.ts';
import { type ArtifactPackages, PACKAGE_MAX_BYTES, packageTooLarge } from './artifactPackages.ts';
import type { LandingAnswer } from './deliveries.ts';
import { destinationOf, type PendingGrantFacts } from './landedCopies.ts';
import type { ChosenFile, SaveDestinations } from './saveDestinations.ts';

export const COMMAND_FOLLOW_INTERVAL_MS = 5_000;
export const COMMAND_FOLLOW_TIMEOUT_MS = 30 * 60_000;
const MAX_COMMANDS = 200;
const CANCELLED_HERE = 'native_artifact_cancelled_by_user';

const isEnded = (phase: NativeArtifactPhase) => ['succeeded', 'failed', 'cancelled', 'expired'].includes(phase);

export interface ArtifactCommandsOptions {
  request: CoreRequest;
  deviceNodeId(): string;
  deliverInstruction(version: { artifactId: string; artifactVersionId: string }): Promise<LandingAnswer>;
  takeChosenDestination: SaveDestinations['takeChosenDestination'];
  rememberGrants(grants: ReadonlyMap<string, PendingGrantFacts>): void;
  packages: ArtifactPackages;
  emit(command: NativeArtifactCommand): void;
  /** Something for this device will soon wait at Core. */
  requestPoll(): void;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

interface Tracked {
  record: NativeArtifactCommand;
  destination: ChosenFile | null;
  packageId: string | null;
  /** A ZIP without one of its files is none. */
  isZip?: boolean;
  /** Of each of its grants, once its task has ended here. */
  settled: Map<string, 'done' | 'failed' | null>;
}

const planned = record({
  commandId: like(hexId('command')),
  plan: record({
    planId: text(512),
    authorizationVersion: either(count, text(512)),
    confirmationChallenge: text(512),
  }),
});
const grant = record({
  grantId: id('delivery_grant'),
  fileName: text(undefined, 0),
  contentDigest: digest,
  byteLength: count,
  expiresAt: text(64),
  deliveryUrl: text(2_048),
});
const taskIdOf = (value: unknown): string | null =>
  typeof value === 'string' && signedDeviceRoutes.task.pathOrNull({ taskId: value }) !== null ? value : null;
const troubleOf = (error: unknown): SaveTrouble | undefined =>
  error instanceof NativeArtifactError ? (own(error.detail ?? {}, 'trouble') as SaveTrouble | undefined) : undefined;
/** Core may have done it: no answer came, or one that stands for none. */
const isLost = (error: unknown) =>
  error instanceof NativeArtifactError && (error.code === 'core_unreachable' || error.status >= 500);
const codeOf = (error: unknown) =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : 'native_artifact_failed';

/** What stands for a grant in a command that writes nothing. */
export const revealKey = (savedByTaskId: unknown) => `reveal ${String(savedByTaskId)}`;

export const cancelledHere = () => new NativeArtifactError(CANCELLED_HERE, 'The person cancelled this action.');

export function createArtifactCommands(options: ArtifactCommandsOptions) {
  const { request, deviceNodeId, packages, emit, requestPoll, log, clock = systemClock } = options;
  const now = steadyNow(clock);
  const commands = new Map<string, Tracked>();
  const followed = new Map<string, { startedAt: number; nextAt: number }>();

  function update(commandId: string, patch: Partial<NativeArtifactCommand>): NativeArtifactCommand {
    const tracked = commands.get(commandId);
    if (!tracked) {
      const nobody = { action: 'open', artifactId: '', artifactVersionId: '', files: { done: 0, total: 0 } } as const;
      return { commandId, ...nobody, phase: 'failed', ...patch };
    }
    const next = { ...tracked.record, ...patch };
    const isLost = tracked.isZip && isEnded(next.phase) && next.phase !== 'succeeded';
    tracked.record = isLost ? { ...next, files: { ...next.files, done: 0 } } : next;
    emit(tracked.record);
    if (isEnded(tracked.record.phase)) followed.delete(commandId);
    return tracked.record;
  }
  /** Ends a command, unless it has ended already. */
  function end(commandId: string, phase: NativeArtifactPhase, failureCode: string) {
    const tracked = commands.get(commandId);
    if (tracked && !isEnded(tracked.record.phase)) update(commandId, { phase, failureCode });
  }

  function track(record: NativeArtifactCommand, of: Omit<Tracked, 'record'>) {
    for (const [id, { record }] of commands) {
      if (commands.size < MAX_COMMANDS) break;
      if (isEnded(record.phase)) commands.delete(id);
    }
    commands.set(record.commandId, { record, ...of });
    emit(record);
  }

  /** Asks Core to plan it. */
  async function plan(of: ArtifactVersionRef, body: JsonRecord) {
    const path = artifactGatewayRoutes.nativeActions.pathOrNull(of);
    if (!path) throw new NativeArtifactError('native_artifact_request_invalid', 'Artifact reference is invalid.');
    const sent = { ...body, deviceNodeId: deviceNodeId() };
    if (sent.deviceNodeId === '') {
      throw new NativeArtifactError('device_not_registered', 'This desktop is not registered with VeskBrell yet.');
    }
    const { data } = await request('POST', path, { body: sent, topLevelError: true });
    const answer = planned(data);
    const rows = isRecord(data) ? own(data, 'grants') : null;
    const grants = (Array.isArray(rows) ? rows : []).map(row => ({ row: row as JsonRecord, facts: grant(row) }));
    if (!answer || grants.some(({ facts }) => !facts)) {
      throw new NativeArtifactError('native_artifact_plan_invalid', 'VeskBrell returned an invalid plan.');
    }
    const { commandId } = answer;
    const shown: NativeArtifactPlan = { commandId, ...answer.plan };
    return { shown, grants: grants.map(({ row, facts }) => ({ row, facts: facts! })) };
  }

  async function prepare(asked: NativeArtifactRequest): Promise<NativeArtifactPlan> {
    const { action, destinationToken, savedByTaskId, ...of } = asked;
    const destination = options.takeChosenDestination(destinationToken);
    const isForLibrary = action === 'persist' || action === 'open';
    const { instruction } = isForLibrary ? await options.deliverInstruction(of) : { instruction: null };
    if (instruction && own(instruction, 'location') === 'project_folder') {
      const message = 'This belongs into the folder of its project.';
      const bindingId = own(instruction, 'bindingId') ?? own(recordAt(instruction, 'destination'), 'bindingId');
      const detail = { ...instruction, bindingId };
      throw new NativeArtifactError('artifact_deliver_project_folder', message, { detail });
    }
    const { shown, grants } = await plan(of, { action, ...(action === 'reveal' && { savedByTaskId }) });
    const place = instruction && destinationOf(own(instruction, 'destination'));
    const facts = grants.map(({ row, facts: { grantId, ...one } }) => {
      const named = destinationOf(own(row, 'destination')) ?? place;
      const isWhole = own(row, 'selfContained') === true;
      return [
        grantId,
        {
          ...one,
          ...of,
          ...(named && { destination: named }),
          ...(action === 'open' && { openAfter: true as const }),
          ...(isWhole && { selfContained: true as const }),
        },
      ] as const;
    });
    options.rememberGrants(new Map(facts));
    const keys = action === 'reveal' ? [revealKey(savedByTaskId)] : facts.map(([grantId]) => grantId);
    const settled = new Map(keys.map(key => [key, null]));
    const files = { done: 0, total: settled.size };
    track(
      { commandId: shown.commandId, action, ...of, phase: 'awaiting_confirmation', files },
      { destination, packageId: null, settled },
    );
    return shown;
  }

  async function preparePackage({ format, title, ...of }: NativePackageRequest): Promise<NativeArtifactPlan> {
    const packageId = randomBytes(12).toString('hex');
    const { shown, grants } = await plan(of, { action: 'export', package: { packageId, format } });
    const facts = new Map<string, PendingGrantFacts>();
    for (const {
      row,
      facts: { grantId, ...one },
    } of grants) {
      const relativePath = nativePackageRelativePath(own(row, 'relativePath'));
      if (relativePath === null) {
        throw new NativeArtifactError('native_artifact_request_invalid', 'The package file path is invalid.');
      }
      facts.set(grantId, { ...one, ...of, packageId, relativePath });
    }
    const all = [...facts.values()];
    // Told before the person has chosen a place for it.
    if (format === 'zip' && all.reduce((sum, one) => sum + one.byteLength, 0) > PACKAGE_MAX_BYTES)
      throw packageTooLarge();
    options.rememberGrants(facts);
    const total = new Set(all.map(one => `${one.contentDigest} ${one.relativePath}`)).size;
    packages.add({ packageId, format, total, title: safeArtifactFileName(title) });
    const { artifactId, artifactVersionId } = of;
    track(
      {
        commandId: shown.commandId,
        action: 'package',
        artifactId,
        artifactVersionId,
        phase: 'awaiting_confirmation',
        files: { done: 0, total: facts.size },
      },
      {
        destination: null,
        packageId,
        isZip: format === 'zip',
        settled: new Map([...facts.keys()].map(grantId => [grantId, null])),
      },
    );
    return shown;
  }

  const hydrated = async (commandId: string) =>
    recordAt((await request('GET', commandRoutes.hydrate.path({ commandId }))).data, 'hydrate');

  /** For a confirmation without an answer: whether Core has it all the same. */
  async function isConfirmed(commandId: string): Promise<boolean> {
    const hydrate = await hydrated(commandId).catch(() => null);
    const lifecycle = hydrate && own(recordAt(hydrate, 'command'), 'lifecycle');
    return typeof lifecycle === 'string' && !/^(?:await|plan|cancel|expire)/.test(lifecycle); // assumed
  }

  /** With what its review gave. */
  async function confirm(
    { commandId, planId, authorizationVersion, confirmationChallenge }: NativeArtifactPlan,
    { reviewDigest, nativeApproval }: { reviewDigest: string; nativeApproval?: unknown },
  ): Promise<NativeArtifactCommand> {
    const isAwaiting = () => commands.get(commandId)?.record.phase === 'awaiting_confirmation';
    if (!isAwaiting()) {
      throw new NativeArtifactError(
        'native_artifact_command_unknown',
        'This action is no longer awaiting confirmation.',
      );
    }
    const body = {
      planId,
      authorizationVersion,
      confirmationDigest: confirmationChallenge,
      reviewDigest,
      ...(isNativeApprovalSignature(nativeApproval) && { nativeApproval }),
    };
    await request('POST', commandRoutes.confirm.path({ commandId }), { body }).catch(async error => {
      if (!isLost(error) || !(await isConfirmed(commandId))) throw error;
      noteFound();
    });
    const tracked = commands.get(commandId);
    // Cancelled while Core was asked: it stays so.
    if (!isAwaiting()) return tracked?.record ?? update(commandId, { phase: 'cancelled', failureCode: CANCELLED_HERE });
    followed.set(commandId, { startedAt: now(), nextAt: 0 });
    const confirmed = update(commandId, { phase: 'confirmed' });
    requestPoll();
    return confirmed;
  }

  async function cancel(commandId: string): Promise<NativeArtifactCommand | null> {
    const tracked = commands.get(commandId);
    if (!tracked) return null;
    if (!['awaiting_confirmation', 'confirmed'].includes(tracked.record.phase)) return tracked.record;
    // First here: a task that comes all the same finds it cancelled.
    const cancelled = update(commandId, { phase: 'cancelled', failureCode: CANCELLED_HERE });
    if (tracked.packageId) packages.forget(tracked.packageId, cancelledHere());
    await request('POST', commandRoutes.cancel.path({ commandId }), { body: {} }).catch(() => {});
    return cancelled;
  }

  function expireStaleFollows(): void {
    for (const [commandId, { startedAt }] of [...followed]) {
      if (now() - startedAt <= COMMAND_FOLLOW_TIMEOUT_MS) continue;
      followed.delete(commandId);
      end(commandId, 'expired', 'native_artifact_watch_timeout');
    }
  }

  async function look(commandId: string): Promise<void> {
    const hydrate = await hydrated(commandId);
    const lifecycle = String(own(recordAt(hydrate, 'command'), 'lifecycle') ?? '');
    const receipts = own(hydrate, 'actionReceipts');
    const receipt: JsonRecord = (Array.isArray(receipts) ? receipts : []).find(isRecord) ?? {};
    const taskId = taskIdOf(own(recordAt(receipt, 'result'), 'taskId') ?? own(recordAt(receipt, 'facts'), 'taskId'));
    if (own(receipt, 'lifecycle') === 'failed') {
      return end(commandId, 'failed', String(own(receipt, 'failureCode') || 'command_action_failed'));
    }
    if (!taskId && lifecycle === 'failed') return end(commandId, 'failed', 'command_failed');
    if (!taskId && lifecycle === 'cancelled') return end(commandId, 'cancelled', 'command_cancelled');
    if (!taskId) return;
    const tracked = commands.get(commandId);
    if (tracked && !isEnded(tracked.record.phase) && tracked.record.taskId !== taskId) update(commandId, { taskId });
    const answer = await request('GET', signedDeviceRoutes.task.path({ taskId }), { signed: true });
    if (own(recordAt(answer.data, 'task'), 'lifecycle') === 'expired') {
      end(commandId, 'expired', 'device_task_expired');
    }
  }

  async function followCommands(): Promise<void> {
    expireStaleFollows();
    for (const [commandId, follow] of [...followed]) {
      const tracked = commands.get(commandId);
      if (!tracked || isEnded(tracked.record.phase)) {
        followed.delete(commandId);
        continue;
      }
      if (now() < follow.nextAt) continue;
      follow.nextAt = now() + COMMAND_FOLLOW_INTERVAL_MS;
      try {
        await look(commandId);
      } catch (error) {
        if (error instanceof NativeArtifactError && error.status === 429) throw error;
        log.warn(`Native artifact watch ${commandId}: ${messageOf(error)}`);
      }
    }
  }

  /** The newest: the same file may be shown again and again. */
  const ofGrant = (grantId: string) => [...commands.values()].findLast(({ settled }) => settled.has(grantId)) ?? null;

  return {
    prepare,
    preparePackage,
    confirm,
    cancel,
    update,
    expireStaleFollows,
    followCommands,
    /** Of a package, further files may wait at Core for as long as it is under way. */
    hasPendingCommands: () =>
      [...commands.values()].some(
        ({ record: { phase }, packageId }) => phase === 'confirmed' || (phase === 'running' && packageId !== null),
      ),

    /** The task of a grant begins. Throws when the person has cancelled what it belongs to. */
    taskBegins(grantId: string, taskId: string): { destination: ChosenFile | null } {
      const found = ofGrant(grantId);
      if (!found) return { destination: null };
      const { commandId, phase } = found.record;
      if (phase === 'cancelled') throw cancelledHere();
      if (!isEnded(phase)) update(commandId, { phase: 'running', taskId });
      return { destination: found.destination };
    },
    /** It lies on this computer, though the action may still fail. */
    noteSaved(grantId: string, saved: SavedResult | null): void {
      const found = ofGrant(grantId);
      if (found && saved) update(found.record.commandId, { saved });
    },
    /** A file of a package that has arrived already. */
    hasArrived(grantId: string): boolean {
      const found = ofGrant(grantId);
      return !!found?.packageId && found.settled.get(grantId) === 'done';
    },
    isCancelled: (grantId: string) => ofGrant(grantId)?.record.phase === 'cancelled',

    /** The task of a grant has ended here. What it really did counts more than that Core was silent for long. */
    taskEnded(grantId: string, how: { saved?: SavedResult | null } | { error: unknown }): void {
      const found = ofGrant(grantId);
      if (!found) return;
      const { settled, packageId, record } = found;
      // It has ended, with all that belongs to it.
      if (record.phase === 'cancelled' || (packageId !== null && !packages.get(packageId))) return;
      settled.set(grantId, 'error' in how ? 'failed' : 'done');
      // A ZIP without one of its files is none.
      const isLost = 'error' in how && packageId !== null && !!packages.get(packageId)?.ended;
      if (isLost) for (const key of settled.keys()) settled.set(key, 'failed');
      const ends = [...settled.values()];
      const files = { done: ends.filter(one => one === 'done').length, total: settled.size };
      const saved = 'saved' in how && how.saved ? { saved: how.saved } : {};
      const failure =
        'error' in how
          ? { failureCode: codeOf(how.error), ...(troubleOf(how.error) && { trouble: troubleOf(how.error)! }) }
          : {};
      const isOver = !ends.includes(null);
      const sofar = isEnded(record.phase) ? record.phase : 'running';
      const phase = isOver ? (ends.includes('failed') ? 'failed' : 'succeeded') : sofar;
      if (phase === 'succeeded') {
        const { failureCode: _, ...clean } = record;
        found.record = clean;
      }
      update(record.commandId, { files, ...failure, ...saved, phase });
      if (isOver && packageId) packages.forget(packageId, cancelledHere());
      else if (packageId) requestPoll();
    },

    /** Core accepts this device no longer: none of these will come to it. */
    credentialRejected(failureCode: string): void {
      for (const commandId of commands.keys()) end(commandId, 'failed', failureCode);
    },
    /** Another account is here: nothing of this one's is carried on. */
    forget(): void {
      for (const { packageId } of commands.values()) if (packageId) packages.forget(packageId, cancelledHere());
      for (const commandId of [...commands.keys()]) end(commandId, 'cancelled', 'native_artifact_session_ended');
      followed.clear();
    },
  };
}
export type ArtifactCommands = ReturnType<typeof createArtifactCommands>;

const recordAt = (value: unknown, key: string): JsonRecord => {
  const found = isRecord(value) ? own(value, key) : null;
  return isRecord(found) ? found : {};
};
