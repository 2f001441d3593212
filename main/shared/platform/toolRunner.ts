import { execFile } from 'node:child_process';
import { buildChildEnv, type ChildEnvPurpose } from './childEnvironment.ts';

export interface ToolOptions {
  purpose?: ChildEnvPurpose;
  /** Variables that the purpose admits. */
  extra?: Readonly<Record<string, string>>;
  timeoutMs?: number;
  maxOutputBytes?: number;
  /** Written to the tool, which then finds its input at an end. Secrets go this way, since everybody sees arguments. */
  input?: string;
  cwd?: string;
  signal?: AbortSignal;
}

export interface ToolResult {
  /** Null when the tool did not start, or was ended by a time-out, a limit or the caller. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell, in an environment built for its purpose. It never fails: not having run is a result. */
export function runTool(program: string, args: readonly string[], options: ToolOptions = {}): Promise<ToolResult> {
  const { purpose = 'system-tool', extra, timeoutMs = 5000, maxOutputBytes = 1024 * 1024, input = '' } = options;
  return new Promise(resolve => {
    const notRun = () => resolve({ code: null, stdout: '', stderr: '' });
    if (options.signal?.aborted) return notRun();
    try {
      const child = execFile(
        program,
        args,
        {
          env: buildChildEnv(purpose, { ...(extra && { extra }) }),
          timeout: timeoutMs,
          killSignal: 'SIGKILL',
          maxBuffer: maxOutputBytes,
          windowsHide: true,
          ...(options.cwd !== undefined && { cwd: options.cwd }),
          ...(options.signal && { signal: options.signal }),
        },
        (error, stdout, stderr) => {
          const code = error ? (typeof error.code === 'number' ? error.code : null) : 0;
          resolve({ code, stdout, stderr });
        },
      );
      // A tool need not read what it is given.
      child.stdin?.on('error', () => {});
      child.stdin?.end(input);
    } catch {
      notRun();
    }
  });
}
