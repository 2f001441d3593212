/**
 * Whether a request of the page may have done what it asked for although it failed: the other side got it, and then its
 * answer was lost. Whoever sends something on knows that; many modules lie between them and the page, so it goes round.
 */
import { AsyncLocalStorage } from 'node:async_hooks';

const going = new AsyncLocalStorage<{ isLost: boolean }>();

/** Does the work of one request of the page. */
export function followingLoss<T>(work: () => T): { answer: T; isLost(): boolean } {
  const mine = { isLost: false };
  return { answer: going.run(mine, work), isLost: () => mine.isLost };
}

/** Something that changes was asked of Core or the Runner, and nobody knows what became of it. */
export function noteLoss(): void {
  const mine = going.getStore();
  if (mine) mine.isLost = true;
}

/** It was looked up since, and the answer says what is so. */
export function noteFound(): void {
  const mine = going.getStore();
  if (mine) mine.isLost = false;
}

/** Reads the answer to something that was done. One that does not read is as good as lost. */
export function readOrLost<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    noteLoss();
    throw error;
  }
}

/** For what comes to the same however often it is asked: asked once more where the answer was lost. */
export async function askedAgain<T>(ask: () => Promise<T>): Promise<T> {
  const first = followingLoss(ask);
  try {
    return await first.answer;
  } catch (error) {
    if (!first.isLost()) throw error;
    noteLoss();
    const answer = await ask();
    noteFound();
    return answer;
  }
}

/** A proxy has hung up before it led anywhere. */
export const NO_TUNNEL_CODE = 'UND_ERR_PRX_CONN';
const BEFORE_SENDING: ReadonlySet<unknown> = new Set([
  NO_TUNNEL_CODE,
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'UND_ERR_CONNECT_TIMEOUT',
]);

/** Certificates come before the request, and so does a proxy that refuses to pass it on. */
const REFUSED_BEFORE = /SELF_SIGNED|UNABLE_TO_|^CERT_|ERR_TLS_CERT|before secure TLS|^Proxy response/;

/** Whether a request failed before anything of it was sent, as without a network. */
export function neverSent(error: unknown): boolean {
  for (let cause = error instanceof Error ? error.cause : null; cause instanceof Error; cause = cause.cause) {
    const { code, syscall, message } = cause as { code?: unknown; syscall?: unknown; message: string };
    if (BEFORE_SENDING.has(code) || syscall === 'connect') return true;
    if (REFUSED_BEFORE.test(String(code)) || REFUSED_BEFORE.test(message)) return true;
  }
  return false;
}

const READS: ReadonlySet<string> = new Set(['GET', 'HEAD']);

/** Of an exchange over HTTP: notes when it may have changed something and nobody knows. */
export async function notingLoss<T extends { status: number }>(
  method: string | undefined,
  exchange: () => Promise<T>,
): Promise<T> {
  if (READS.has(method ?? 'GET')) return exchange();
  try {
    const answer = await exchange();
    // What stands between us and the service says this as well, after it has passed the request on.
    if (answer.status >= 500) noteLoss();
    return answer;
  } catch (error) {
    if (!neverSent(error)) noteLoss();
    throw error;
  }
}
