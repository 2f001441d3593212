/**
 * Keeps input away from every app but the one that is meant, and always from this application: its buttons are the
 * person's to press.
 */
import { passedSince, pause } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { recordOf } from '../companion/answers.ts';
import { requireInputAllowed } from '../companion/computerGate.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import { BUNDLE_ID_PATTERN, type ResolvedApp, resolveDesktopApp } from '../screen/desktopAppResolver.ts';
import type { AppInFront } from '../screen/desktopControlPlatform.ts';
import { type Step, type StepWorld, tellPresenter } from './step.ts';

export const DESKTOP_CONTROL_TARGET_ACTIVATION_TIMEOUT_MS = 5000;
export const DESKTOP_CONTROL_APP_ACTIVATION_TIMEOUT_MS = 15_000;
export const DESKTOP_CONTROL_FRONTMOST_POLL_MS = 100;
export const DESKTOP_CONTROL_REACTIVATE_WINDOW_MS = 600_000;
const MAX_NAME = 256;

export interface TargetApp {
  /** For messages and evidence. */
  label: string;
  names: string[];
  bundleIds: string[];
}

const cleanName = (value: unknown) => (typeof value === 'string' ? cut(value.trim(), MAX_NAME) : '');
const same = (left: string | null, right: string | null) => (left ?? '').toLowerCase() === (right ?? '').toLowerCase();

export function normalizeTargetApp(value: unknown): TargetApp | null {
  if (typeof value === 'string') {
    const label = cleanName(value);
    return label === '' ? null : { label, names: [label], bundleIds: [label] };
  }
  const { name, appName, bundleId } = recordOf(value);
  const names = [name, appName].map(cleanName).filter(one => one !== '');
  const id = cleanName(bundleId);
  const label = id || names[0];
  return label ? { label, names, bundleIds: id ? [id] : [] } : null;
}

export function sameFrontmost(left: AppInFront, right: AppInFront): boolean {
  if (left.pid !== null && right.pid !== null) return left.pid === right.pid;
  if (left.bundleId !== null && right.bundleId !== null) return same(left.bundleId, right.bundleId);
  return left.name !== null && same(left.name, right.name);
}

export const frontmostMatches = (app: AppInFront, { bundleIds }: Pick<TargetApp, 'bundleIds'>): boolean =>
  app.bundleId !== null && bundleIds.some(id => same(id, app.bundleId));

export async function frontmost({ platform: { input } }: StepWorld): Promise<AppInFront> {
  if (input.mode() !== 'native' || !input.supports('frontmost-app')) {
    throw new DesktopControlError(
      'desktop_frontmost_app_unsupported',
      'This desktop bridge cannot tell which app is in front, so it will not act.',
    );
  }
  return input.frontmostApp();
}

export const frontmostOrNull = (world: StepWorld): Promise<AppInFront | null> => frontmost(world).catch(() => null);

/** Bounded by tries, so that a clock that jumps changes nothing. */
export async function waitForFrontmost(
  world: StepWorld,
  target: Pick<TargetApp, 'bundleIds'>,
  timeoutMs = world.targetActivationTimeoutMs ?? DESKTOP_CONTROL_TARGET_ACTIVATION_TIMEOUT_MS,
): Promise<{ matched: boolean; app: AppInFront }> {
  const interval = Math.max(1, world.frontmostPollMs ?? DESKTOP_CONTROL_FRONTMOST_POLL_MS);
  let app = await frontmost(world);
  for (let left = Math.max(1, Math.ceil(timeoutMs / interval)); left > 0 && !frontmostMatches(app, target); left--) {
    await pause(world.clock, interval);
    app = await frontmost(world);
  }
  return { matched: frontmostMatches(app, target), app };
}

export async function resolveApp(
  { platform }: StepWorld,
  appName: string,
  bundleId?: string,
): Promise<{ app: ResolvedApp; candidateCount: number }> {
  const found = await resolveDesktopApp({ appName, ...(bundleId && { bundleId }) }, platform.appCandidates);
  if (found.ok) return found;
  const { code, candidates } = found;
  const message =
    code === 'desktop_app_ambiguous'
      ? `"${appName}" matches ${candidates.length} apps; name one by its bundle id.`
      : `No installed app matches "${appName}".`;
  throw new DesktopControlError(code, message, candidates);
}

/** A step that types or clicks needs all three; nothing has been done when one is missing. */
export async function requireInput(world: StepWorld): Promise<void> {
  const { input } = world.platform;
  const access = input.mode() === 'native' ? await input.accessibility().catch(() => 'unknown') : 'unknown';
  // It may have ended while it was asked: then no permission is missing.
  if (input.mode() !== 'native') {
    throw new DesktopControlError(
      'desktop_executor_unavailable',
      'The native input bridge is not running on this desktop.',
    );
  }
  if (access !== 'granted') {
    throw new DesktopControlError('desktop_permission_accessibility_required', 'Accessibility permission is required.');
  }
  requireScreenRecording(world);
}

export function requireScreenRecording({ platform }: Pick<StepWorld, 'platform'>): void {
  if (platform.screenRecording() === 'granted') return;
  throw new DesktopControlError(
    'desktop_permission_screen_recording_required',
    'Screen Recording permission is required.',
  );
}

export interface FocusGuard {
  front: AppInFront;
  target: TargetApp | null;
  resolved: Awaited<ReturnType<typeof resolveApp>> | null;
  /** Right before each input: the app in front. It throws when that has become another one. */
  check(): Promise<AppInFront>;
}

const notInFront = (message: string) => new DesktopControlError('desktop_target_app_not_frontmost', message);
export const ownAppRefusal = () => notInFront('VeskBrell itself is not operated; nothing was typed or clicked.');
const MOVED = 'The frontmost app changed during the step; input stopped.';

export async function focusGuard(step: Step, targetApp: unknown): Promise<FocusGuard> {
  const requested = normalizeTargetApp(targetApp);
  let front = await frontmost(step);
  let resolved: FocusGuard['resolved'] = null;
  let wanted: string[] | null = null;
  if (requested) {
    const isId = (text: string) => BUNDLE_ID_PATTERN.test(text);
    const appName = requested.names.find(name => !isId(name)) ?? requested.label;
    resolved = await resolveApp(step, appName, requested.bundleIds.find(isId));
    const { bundleId, name } = resolved.app;
    if (step.platform.isSelfApp({ pid: null, bundleId, name })) throw ownAppRefusal();
    wanted = [bundleId];
    if (!frontmostMatches(front, { bundleIds: wanted })) {
      step.checkpoint();
      requireInputAllowed(step);
      await step.platform.openApp({ appName: name ?? requested.label, bundleId }).catch(() => {});
      const { matched, app } = await waitForFrontmost(step, { bundleIds: wanted });
      if (!matched) {
        throw notInFront(`"${requested.label}" is not the frontmost app; nothing was typed or clicked.`);
      }
      front = app;
    }
  }

  async function check() {
    const now = await frontmost(step);
    if (wanted) {
      if (!frontmostMatches(now, { bundleIds: wanted })) throw notInFront(MOVED);
    } else if (!sameFrontmost(now, front)) {
      throw new DesktopControlError('desktop_frontmost_app_changed', MOVED);
    }
    return now;
  }
  return { front, target: requested, resolved, check };
}

/** Tells the evidence and the person which app it is. */
export function noteFront(step: Step, { front, target, resolved }: FocusGuard): void {
  const { bundleId, name } = front;
  Object.assign(step.evidence, {
    frontmostApp: { bundleId, name },
    targetApp: target?.label ?? null,
    ...(resolved && { resolvedApp: resolved.app, appCandidateCount: resolved.candidateCount }),
  });
  const shown = resolved?.app.name ?? name;
  if (shown) tellPresenter(step, overlay => overlay.appKnown(shown));
}

export function recentApp({ memory: { lastActedApp }, clock }: StepWorld) {
  const isRecent = lastActedApp && passedSince(clock, lastActedApp.at) <= DESKTOP_CONTROL_REACTIVATE_WINDOW_MS;
  return isRecent ? lastActedApp : null;
}

export function rememberActedApp({ evidence, platform, clock, memory }: Step): void {
  const [resolved, front] = [recordOf(evidence['resolvedApp']), recordOf(evidence['frontmostApp'])];
  const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);
  const bundleId = text(resolved['bundleId']) ?? text(front['bundleId']);
  if (bundleId === null || platform.isSelfApp({ pid: null, bundleId, name: text(front['name']) })) return;
  memory.lastActedApp = { bundleId, name: text(resolved['name']) ?? text(front['name']), at: clock.now() };
}

/**
 * A person who confirmed the step did it in this application, which is in front since. Brings back the app that the steps
 * are about; answers it once it is there.
 */
export async function reactivateRecentApp(step: Step): Promise<AppInFront | null> {
  const recent = recentApp(step);
  const front = await frontmostOrNull(step);
  // A box of this application must not disappear behind another app while the person reads it.
  if (!recent || !front || !step.platform.isSelfApp(front) || step.isPersonAsked()) return null;
  step.checkpoint();
  const { bundleId, name } = recent;
  await step.platform.openApp({ appName: name ?? bundleId, bundleId }).catch(() => {});
  const reached = await waitForFrontmost(step, { bundleIds: [bundleId] }).catch(() => null);
  return reached?.matched ? reached.app : null;
}

/** Before a step that acts. The person may have confirmed it in this application, which is in front since. */
export async function guardInput(step: Step): Promise<FocusGuard> {
  const { targetApp } = step.params;
  if (!normalizeTargetApp(targetApp)) await reactivateRecentApp(step);
  const guard = await focusGuard(step, targetApp);
  noteFront(step, guard);
  return guard;
}

/** Throws when a press at this point would be for this application. */
export async function refuseOwnWindows(step: StepWorld, at: { x: number; y: number }): Promise<void> {
  const { input, isSelfApp, ownWindows } = step.platform;
  const isOverOwn = ownWindows().some(
    ({ x, y, width, height }) => at.x >= x && at.y >= y && at.x < x + width && at.y < y + height,
  );
  if (!isOverOwn) return;
  if (input.supports('ax-focused')) {
    const answer = recordOf(await input.axFocused(at).catch(() => null));
    if (answer['status'] === 'ok') {
      const { pid = null, bundleId = null } = recordOf(answer['at']) as JsonRecord & Partial<AppInFront>;
      if (isSelfApp({ pid, bundleId, name: null })) throw ownAppRefusal();
      if (pid !== null || bundleId !== null) return;
    }
  }
  // Nobody can say what lies on top there.
  if (isSelfApp(await frontmost(step))) throw ownAppRefusal();
}
