import { readdirSync, readFileSync } from 'node:fs';
import { runningChromium } from './chromium/running.ts';
import { pages } from './page/pages.ts';

/**
 * The processes of the application. The browser does not tell which of its processes a page runs in, so every page
 * counts as sandboxed only while the kernel says so of all of them. Other systems tell nothing of it: there it counts how
 * the browser was started.
 */
export function processMetrics(): Electron.ProcessMetric[] {
  const sandboxed =
    process.platform === 'linux' ? areRenderersSandboxed() : isStartedSandboxed(runningChromium()?.process.spawnargs);
  const usage = process.memoryUsage.rss() / 1024;
  const metric = (pid: number, type: Electron.ProcessMetric['type']): Electron.ProcessMetric => ({
    pid,
    type,
    creationTime: Date.now() - performance.now(),
    cpu: { percentCPUUsage: 0, idleWakeupsPerSecond: 0 },
    memory: { workingSetSize: usage, peakWorkingSetSize: usage },
  });
  return [
    metric(process.pid, 'Browser'),
    ...pages
      .all()
      .map(page => page.getOSProcessId())
      .filter(pid => pid !== 0)
      .map(pid => ({ ...metric(pid, 'Tab'), ...(sandboxed !== undefined && { sandboxed }) })),
  ];
}

/** Chromium has its sandbox on unless a switch says otherwise, in any way of writing it. Undefined: nobody knows. */
export const isStartedSandboxed = (commandLine: readonly string[] | undefined): boolean | undefined =>
  commandLine && !commandLine.some(one => /^(--?|\/)(no-sandbox|single-process)(=|$)/i.test(one));

function areRenderersSandboxed(): boolean | undefined {
  const browser = runningChromium()?.process.pid;
  const states: boolean[] = [];
  for (const pid of browser ? readdirSync('/proc').filter(name => /^\d+$/.test(name)) : []) {
    try {
      // The processes of one browser are one group.
      const group = readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)?.split(' ')[2];
      if (Number(group) !== browser) continue;
      if (!readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes('--type=renderer')) continue;
      states.push(isSandboxed(readFileSync(`/proc/${pid}/status`, 'latin1')));
    } catch {
      // It has just ended.
    }
  }
  return states.length === 0 ? undefined : states.every(Boolean);
}

/** A filter on its system calls, and a process namespace of its own. */
function isSandboxed(status: string): boolean {
  const namespaces = /^NSpid:(.*)$/m.exec(status)?.[1]?.trim().split(/\s+/).length ?? 0;
  return /^Seccomp:\s*2$/m.test(status) && namespaces > 1;
}
