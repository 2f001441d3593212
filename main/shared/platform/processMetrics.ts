import { readFileSync } from 'node:fs';

/** The part of the platform's process metrics that tells of the sandbox. */
export interface ProcessFacts {
  pid: number;
  sandboxed?: boolean;
}

export interface ProcessMetricsOptions {
  read(): readonly ProcessFacts[];
  platform?: NodeJS.Platform;
  /** The kernel's status text of a process; throws when there is none. */
  kernelStatus?(pid: number): string;
}

/** All processes of this application. On Linux only the kernel knows whether one is sandboxed. */
export function createProcessMetrics(options: ProcessMetricsOptions): () => ProcessFacts[] {
  const { read, platform = process.platform } = options;
  const { kernelStatus = pid => readFileSync(`/proc/${pid}/status`, 'utf8') } = options;

  function withKernelFact(facts: ProcessFacts): ProcessFacts {
    if (facts.sandboxed !== undefined || platform !== 'linux') return facts;
    try {
      return { ...facts, sandboxed: isSandboxedByKernel(kernelStatus(facts.pid)) };
    } catch {
      return facts;
    }
  }
  return () => read().map(withKernelFact);
}

/**
 * A sandboxed process has a filter on its system calls and a process namespace of its own. The filter alone proves
 * nothing: in a container every process has one.
 */
function isSandboxedByKernel(status: string): boolean {
  const field = (name: string) => status.match(new RegExp(`^${name}:\\s*(.*)$`, 'm'))?.[1]?.trim() ?? '';
  return field('Seccomp') === '2' && field('NSpid').split(/\s+/).length > 1;
}
