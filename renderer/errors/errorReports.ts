import type { RendererErrorReport } from '../../window-contract/api.ts';

type Send = (report: RendererErrorReport) => void;

/** How a caught value reads in the log. */
export function describeError(error: unknown): Pick<RendererErrorReport, 'message' | 'stack'> {
  if (!(error instanceof Error)) return { message: String(error) };
  return { message: `${error.name}: ${error.message}`, ...(error.stack && { stack: error.stack }) };
}

/** One fault in a loop would drown the log: a report that came before is sent again only at its 10th, 100th, … time. */
export function withoutRepeats(send: Send): Send {
  const times = new Map<string, number>();
  return report => {
    const about = `${report.kind} ${report.scope ?? ''} ${report.message ?? report.stack}`;
    const repeat = (times.get(about) ?? 0) + 1;
    times.set(about, repeat);
    if (Number.isInteger(Math.log10(repeat))) send({ ...report, ...(repeat > 1 && { repeat }) });
  };
}

/** Sends what no component caught. */
export function reportUncaughtErrors(page: Window, send: Send): () => void {
  const failed = ({ error, message, filename, lineno }: ErrorEvent) =>
    send({ kind: 'onerror', message, ...(error && describeError(error)), source: `${filename}:${lineno}` });
  const rejected = ({ reason }: PromiseRejectionEvent) =>
    send({ kind: 'unhandledrejection', ...describeError(reason) });
  page.addEventListener('error', failed);
  page.addEventListener('unhandledrejection', rejected);
  return () => {
    page.removeEventListener('error', failed);
    page.removeEventListener('unhandledrejection', rejected);
  };
}
