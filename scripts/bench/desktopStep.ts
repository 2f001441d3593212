/** How soon a step on the desktop begins, once Core has handed it out. */
import { createBegunSteps } from '../../main/desktop-control/steps/begunSteps.ts';
import { createDesktopControlExecutor } from '../../main/desktop-control/steps/desktopControlExecutor.ts';
import { systemClock } from '../../shared/clock.ts';
import { silentLog } from '../../shared/log.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const ROUNDS = 51;
const MAY_WAIT_MS = 50;

export async function run(): Promise<BenchResult[]> {
  const ratio = (await untilStep()) / MAY_WAIT_MS;
  return [{ name: `begin a step on the desktop, against ${MAY_WAIT_MS} ms`, ratio, aim: 1 }];
}

/** From the answer that brings a step until it does its first thing. */
function untilStep(): Promise<number> {
  let [answeredAt, last] = [0, 0];
  const times: number[] = [];
  const executor = createDesktopControlExecutor({
    async request(_, path) {
      if (!path.endsWith('/claim')) return {};
      if (times.length === ROUNDS) return {};
      const proof = { taskId: `device_task_${String(++last).padStart(32, '0')}`, generation: 1, fence: 1 };
      answeredAt = performance.now();
      const lease = { ...proof, leaseId: 'lease', leaseToken: 'token' };
      return { work: { task: proof, lease, params: { action: 'desktop.clipboard_write', text: 'x' } } };
    },
    platform: {
      platform: 'linux',
      writeClipboardText: async () => void times.push(performance.now() - answeredAt),
      isSelfApp: () => false,
    } as never,
    presenter: null,
    clock: systemClock,
    log: silentLog,
    localEvidence: null,
    inAppBrowserAvailable: () => false,
    hasSession: () => true,
    currentContextBinding: () => null,
    contextStillBound: () => true,
    reportsInterruptedByUser: () => false,
    isWithdrawn: () => false,
    isPersonAsked: () => false,
    begunSteps: createBegunSteps(),
    onHostTaskEnded() {},
    onUserPauseEnded() {},
  });
  return executor.claim({ waitMs: 0, signal: new AbortController().signal }).then(() => median(times));
}
