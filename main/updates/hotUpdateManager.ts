/**
 * Updates of the window's pages between two releases of the application: found, verified, kept, and put in place at a
 * moment at which nobody would notice. New pages are on trial until they have said that they work; those that do not are
 * never tried again, and the earlier ones come back.
 */
import { randomBytes } from 'node:crypto';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { HotPhase, HotState } from '../../window-contract/requests/updates.ts';
import { digest, type HotFiles, verifyHotArchive } from './hotArchive.ts';
import type { createHotFiles } from './hotFiles.ts';
import {
  assertHotCompatibility,
  type HotManifest,
  MAX_HOT_BYTES,
  MAX_MANIFEST_BYTES,
  SIGNATURE_BYTES,
  verifiedHotManifest,
} from './hotManifest.ts';
import { NO_HOT_STATE, readHotState, type StoredHotState, withoutOld } from './hotState.ts';
import type { UpdateTrust } from './updateTrust.ts';
import type { CoreVersions } from './versions.ts';

/** How long new pages are watched, and how long a failed try is left alone. */
const PROBATION_MS = 60_000;
const SAVE_AGAIN_MS = 10_000;
/** Somebody waits for the window: Core has to answer within this time, or the pages count as not fitting. */
const IN_HASTE_MS = 5_000;
const CODE = /^[a-z_]+$/;

export interface HotUpdateOptions {
  files: ReturnType<typeof createHotFiles>;
  /** Null where nobody's updates are trusted: then those that are there do not count either. */
  trust: UpdateTrust | null;
  shellVersion: string;
  /** What the reachable Core says of itself; fails when it cannot be learned, or does not fit this application. */
  core(withinMs?: number): Promise<CoreVersions>;
  /** Whether the window may be loaded anew right now. */
  idle(): boolean;
  /** Loads the window's pages again. Fails when they do not come. */
  reload(): Promise<void>;
  emit(state: HotState): void;
  fetchBytes(url: string, maxBytes: number): Promise<Uint8Array>;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

type RollbackReason =
  'previous_trial_not_ready' | 'renderer_ready_timeout' | 'renderer_load_failed' | 'renderer_crashed_twice';

export class HotUpdateManager {
  readonly #options: HotUpdateOptions;
  readonly #clock: Clock;
  #stored = NO_HOT_STATE;
  #isStateRead = false;
  #shown: HotState = { phase: 'builtin', active: null, pending: null, lastGood: null };
  #mount: { id: string; files: HotFiles } | null = null;
  /** Empty when nothing is on trial. */
  #nonce = '';
  #crashes = 0;
  #probation: { id: string; ends: Deadline } | null = null;
  #nextApply: Deadline | null = null;
  #cancelReadyTimer: Cancel = () => {};
  #cancelSavingAgain: Cancel | null = null;
  #checking: Promise<void> | null = null;
  #applying: Promise<boolean> | null = null;
  #rollingBack: Promise<void> | null = null;
  /** Raised when the person returns to the built-in pages: what a check began before is dropped. */
  #epoch = 0;

  constructor(options: HotUpdateOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  state = (): HotState => ({ ...this.#shown });
  nonce = (): string => this.#nonce;
  mounted = (): boolean => this.#mount !== null;
  /** One of the pages' files. */
  resource = (name: string) => this.#mount?.files.get(name) ?? null;

  dispose(): void {
    this.#cancelReadyTimer();
    this.#cancelSavingAgain?.();
  }

  /** Called once, before any page is asked for. It never fails: then the built-in pages are shown. */
  async init(): Promise<void> {
    try {
      await this.#readState();
      const { trial, active } = this.#stored;
      // The process ended before these pages could say that they work.
      if (trial !== null) return await this.rollback('previous_trial_not_ready', false);
      if (active === null) return;
      this.#mount = { id: active, files: await this.#load(active, IN_HASTE_MS) };
      this.#emit('active');
    } catch (error) {
      this.#mount = null;
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      this.#options.log.warn('The stored pages are not used.', messageOf(error));
      this.#emit('error', 'stored_bundle_invalid_or_core_unavailable');
    }
  }

  /** Throws while it can't be read: which updates are bad, and how new the last one was, is not written over then. */
  async #readState() {
    if (this.#isStateRead) return;
    const text = await this.#options.files.readState().catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
      return null;
    });
    this.#isStateRead = true;
    if (text !== null) this.#stored = readHotState(text);
  }

  check(): Promise<void> {
    this.#checking ??= this.#checkInner().finally(() => {
      this.#checking = null;
    });
    return this.#checking;
  }

  /** True when new pages were put in place. */
  applyWhenIdle(): Promise<boolean> {
    this.#applying ??= this.#applyInner().finally(() => {
      this.#applying = null;
    });
    return this.#applying;
  }

  /** The pages on trial say that they work. */
  async ready(nonce: unknown): Promise<boolean> {
    if (this.#stored.trial === null || this.#nonce === '' || nonce !== this.#nonce) return false;
    this.#cancelReadyTimer();
    this.#nonce = '';
    this.#change({ trial: null });
    await this.#saveSurely();
    this.#emit('active');
    return true;
  }

  /** Whether a loss of the window's page is a matter of its new pages. Then `crashed` loads it anew. */
  minds(): boolean {
    const { active, trial } = this.#stored;
    if (active === null || this.#mount?.id !== active) return false;
    return trial === active || (this.#probation?.id === active && this.#isOnProbation());
  }

  async crashed(): Promise<void> {
    if (!this.minds()) return;
    this.#crashes++;
    if (this.#crashes > 1) return this.rollback('renderer_crashed_twice', true);
    this.#change({ trial: this.#stored.active });
    this.#nonce = newNonce();
    this.#awaitReady(timeLeft(this.#clock, this.#probation?.ends) || PROBATION_MS);
    await this.#saveSurely();
    await this.#options.reload().catch(() => this.rollback('renderer_load_failed', true));
  }

  /** Gives up the new pages for good. */
  rollback(reason: RollbackReason, reload: boolean): Promise<void> {
    this.#rollingBack ??= this.#rollbackInner(reason, reload).finally(() => {
      this.#rollingBack = null;
    });
    return this.#rollingBack;
  }

  /** The person wants the pages that came with the application. */
  async useBuiltin(): Promise<boolean> {
    if (this.#applying || this.#rollingBack || !this.#isStateRead || !this.#options.idle()) return false;
    this.#epoch++;
    this.#endTrial();
    this.#change({ pending: null, active: null, trial: null });
    this.#mount = null;
    await this.#saveSurely();
    this.#emit('builtin');
    await this.#options.reload();
    return true;
  }

  async #checkInner() {
    const { trust, files, fetchBytes, core, shellVersion, log } = this.#options;
    if (this.#stored.trial !== null || trust === null) return;
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch;
    this.#shown = { ...this.#shown, checkedAt: new Date(this.#clock.now()).toISOString() };
    this.#emit('checking');
    try {
      await this.#readState();
      // It could only be read now. The next start gives those up.
      if (this.#stored.trial !== null) throw new Error('previous_trial_not_ready');
      const raw = await fetchBytes(`${trust.source}/hot/stable/manifest.json`, MAX_MANIFEST_BYTES);
      // Found by the manifest's own digest: a release in between cannot pair one with the signature of another.
      const signature = await fetchBytes(`${trust.source}/hot/manifests/${digest(raw)}.sig`, SIGNATURE_BYTES);
      const manifest = verifiedHotManifest(raw, signature, trust.publicKey);
      const id = manifest.bundle_id;
      if (this.#stored.bad.includes(id)) throw new Error('known_bad_bundle');
      if (manifest.version <= this.#stored.highWater) {
        if (isCurrent()) this.#emit(this.#stored.pending ? 'pending' : this.#stored.active ? 'active' : 'builtin');
        return;
      }
      assertHotCompatibility(manifest, shellVersion, await core());
      const archive = await fetchBytes(`${trust.source}/hot/bundles/${id}.tar.zst`, MAX_HOT_BYTES);
      const pages = await verifyHotArchive(archive, manifest);
      if (!isCurrent()) return;
      // First, so that there is room.
      await this.#removeOld();
      await files.keep(id, archive, pages);
      if (!isCurrent()) return;
      await this.#remember(manifest, { raw: toBase64(raw), signature: toBase64(signature) });
      if (!isCurrent()) return;
      log.info('New pages are ready.', { version: manifest.version });
      this.#emit('pending');
    } catch (error) {
      if (!isCurrent()) return;
      const message = messageOf(error);
      log.warn('No new pages were taken.', message);
      this.#emit('error', CODE.test(message) ? message : 'hot_update_failed');
      return;
    }
    await this.applyWhenIdle();
  }

  async #remember({ bundle_id: id, version }: HotManifest, stored: StoredHotState['bundles'][string]) {
    const before = this.#stored;
    const bundles = { ...before.bundles, [id]: stored };
    const after = withoutOld({ ...before, bundles, highWater: version, pending: id });
    this.#stored = after;
    try {
      await this.#save();
    } catch (error) {
      if (this.#stored === after) this.#stored = before;
      throw error;
    }
  }

  #removeOld() {
    const { active, lastGood, pending, trial } = this.#stored;
    return this.#options.files.removeOthers(new Set([active, lastGood, pending, trial].filter(id => id !== null)));
  }

  async #applyInner(): Promise<boolean> {
    const { idle, reload, log } = this.#options;
    const id = this.#stored.pending;
    const mayApply = () =>
      this.#stored.pending === id && this.#stored.trial === null && this.#rollingBack === null && idle();
    if (id === null || timeLeft(this.#clock, this.#nextApply) > 0 || this.#isOnProbation() || !mayApply()) return false;
    let pages: HotFiles;
    try {
      pages = await this.#load(id);
    } catch (error) {
      log.warn('The new pages cannot be used now.', messageOf(error));
      this.#nextApply = deadlineIn(this.#clock, PROBATION_MS);
      this.#emit('error', 'pending_bundle_compatibility_or_integrity_failed');
      return false;
    }
    if (!mayApply()) return false;

    const { active, lastGood } = this.#stored;
    this.#change({ lastGood: active, active: id, pending: null, trial: id });
    /** A newer one may have come in the meantime. */
    const takeBack = () => this.#change({ active, lastGood, pending: this.#stored.pending ?? id, trial: null });
    try {
      await this.#save();
    } catch (error) {
      takeBack();
      this.#nextApply = deadlineIn(this.#clock, PROBATION_MS);
      log.warn('The new pages wait: nothing can be saved.', messageOf(error));
      this.#emit('pending');
      return false;
    }
    if (!idle()) {
      takeBack();
      await this.#saveSurely();
      this.#emit('pending');
      return false;
    }
    this.#crashes = 0;
    this.#nonce = newNonce();
    this.#mount = { id, files: pages };
    this.#emit('active');
    this.#probation = { id, ends: deadlineIn(this.#clock, PROBATION_MS) };
    this.#awaitReady(PROBATION_MS);
    await reload().catch(() => this.rollback('renderer_load_failed', true));
    return true;
  }

  async #rollbackInner(reason: RollbackReason, reload: boolean) {
    const failed = this.#stored.trial ?? this.#probation?.id ?? null;
    const { lastGood } = this.#stored;
    const bad = new Set(this.#stored.bad);
    if (failed !== null) bad.add(failed);
    this.#options.log.warn(`The new pages are given up (${reason}).`);
    this.#endTrial();
    this.#mount = null;
    this.#change({ bad: [...bad], trial: null, pending: null, active: null });
    if (lastGood !== null && !bad.has(lastGood)) {
      const files = await this.#load(lastGood, IN_HASTE_MS).catch(() => null);
      if (files) {
        this.#mount = { id: lastGood, files };
        this.#change({ active: lastGood });
      }
    }
    await this.#saveSurely();
    this.#emit('rolled_back', reason);
    if (reload) await this.#options.reload();
  }

  #endTrial() {
    this.#cancelReadyTimer();
    this.#probation = null;
    this.#nonce = '';
  }

  #isOnProbation = () => timeLeft(this.#clock, this.#probation?.ends) > 0;

  #awaitReady(ms: number) {
    this.#cancelReadyTimer();
    this.#cancelReadyTimer = this.#clock.after(ms, () => {
      this.rollback('renderer_ready_timeout', true).catch(() => this.#emit('error', 'rollback_load_failed'));
    });
  }

  /** Verifies everything anew: nothing that lies on the disk is trusted because it was good once. */
  async #load(id: string, coreWithinMs?: number): Promise<HotFiles> {
    const { trust, files, core, shellVersion } = this.#options;
    const stored = Object.hasOwn(this.#stored.bundles, id) ? this.#stored.bundles[id] : undefined;
    if (!stored || !trust) throw new Error('unknown_bundle');
    const [raw, signature] = [stored.raw, stored.signature].map(text => Buffer.from(String(text), 'base64'));
    const manifest = verifiedHotManifest(raw!, signature!, trust.publicKey);
    if (manifest.bundle_id !== id) throw new Error('bundle_identity_mismatch');
    assertHotCompatibility(manifest, shellVersion, await core(coreWithinMs));
    return verifyHotArchive(await files.readArchive(id), manifest);
  }

  #change(changes: Partial<StoredHotState>) {
    this.#stored = { ...this.#stored, ...changes };
  }

  #save = () => this.#options.files.writeState(JSON.stringify(this.#stored));

  /** Where the window must go on whatever the disk says: what could not be written now is written later. */
  async #saveSurely(): Promise<void> {
    try {
      await this.#save();
    } catch (error) {
      this.#options.log.warn('The state of the pages could not be saved.', messageOf(error));
      this.#cancelSavingAgain?.();
      this.#cancelSavingAgain = this.#clock.after(SAVE_AGAIN_MS, () => void this.#saveSurely());
    }
  }

  #emit(phase: HotPhase, error?: string) {
    const { checkedAt } = this.#shown;
    const { active, pending, lastGood } = this.#stored;
    this.#shown = {
      phase,
      active: this.#mount ? active : null,
      pending,
      lastGood,
      ...(error !== undefined && { error }),
      ...(checkedAt !== undefined && { checkedAt }),
    };
    this.#options.emit(this.state());
  }
}

const newNonce = () => randomBytes(24).toString('hex');
const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');
