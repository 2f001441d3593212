/** Programs go on when the Runner that started them is killed. The next one ends them: nobody hears of them any more. */
import { execFileSync } from 'node:child_process';
import type { Runner } from './runner.ts';

interface Started {
  /** Of the group, with all that it has started. */
  pid: number;
  /** The number may have gone to another program meanwhile. */
  since: string;
}

type Programs = ReturnType<typeof openPrograms>;
const opened = new WeakMap<Runner, Programs>();
export function startedBy(runner: Runner): Programs {
  const programs = opened.get(runner) ?? openPrograms(runner);
  opened.set(runner, programs);
  return programs;
}

function sinceOf(pid: number): string {
  try {
    return execFileSync('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { encoding: 'utf8' }).trim();
  } catch {
    return '';
  }
}

function openPrograms(runner: Runner) {
  const kept = runner.kept<Started[]>('started', []);
  for (const { pid, since } of kept.get()) {
    if (since !== '' && sinceOf(pid) === since) process.kill(-pid, 'SIGKILL');
  }
  kept.set([]);
  return {
    /** Gives what to call once it has ended. */
    note(pid: number): () => void {
      kept.set([...kept.get(), { pid, since: sinceOf(pid) }]);
      return () => kept.set(kept.get().filter(one => one.pid !== pid));
    },
  };
}
