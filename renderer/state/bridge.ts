/** The one place from which the pages reach the main process. */
import { isRecord } from '../../shared/reading/read.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { rendererEventChannels } from '../../window-contract/events.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import { withEarlyEvents } from './earlyEvents.ts';

/** Put there by the window bridge before any script of the page runs. */
const { veskbrell } = globalThis as unknown as { veskbrell?: WindowApi };
export const { api, allListen, endBridge } = veskbrell
  ? withEarlyEvents(veskbrell, rendererEventChannels)
  : { api: {} as WindowApi, allListen() {}, endBridge() {} };

export type { Refusal };

export const isRefusal = (answer: unknown): answer is Refusal => isRecord(answer) && answer['success'] === false;

/** The answer, or a refusal where the request was rejected: `const answer = await ask(api.conversation.list())`. */
export async function ask<T>(request: Promise<T>): Promise<T | Refusal> {
  try {
    return await request;
  } catch (error) {
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
}

/** It may have been done all the same: its answer got lost, or can't be read. Then nobody is told that nothing happened. */
export const isUnclear = ({ unclear, code }: Refusal): boolean => unclear === true || code === 'answer_unreadable';

/** For failed answers of other forms: what of them says that. */
export const lossOf = (answer: object): Pick<Refusal, 'unclear'> =>
  'unclear' in answer && answer.unclear === true ? { unclear: true } : {};

/** What the other side has taken may show there a moment later. */
const SHOWS_WITHIN_MS = 1_000;

/**
 * Looks whether a change was done although its answer got lost. It gives what it finds; `false` says that it wasn't done,
 * `undefined` that it doesn't show yet and may still come, and null that nobody could look.
 */
export type Find<Found> = () => Promise<Found | false | null | undefined>;

/** What doesn't show at once is looked for a second time. */
export async function sought<Found>(find: Find<Found>) {
  const look = () => find().catch(() => null);
  const found = await look();
  if (found) return found;
  await new Promise(shown => setTimeout(shown, SHOWS_WITHIN_MS));
  return look();
}

/** The answer was lost, and somebody has looked since: what was found, or whether it is known that it wasn't done. */
function judged<Found>(answer: Refusal, found: Found | false | null | undefined): Found | Refusal {
  if (found) return found;
  if (found === null || found === undefined) return answer;
  const { unclear: _, ...refusal } = answer;
  return { ...refusal, ...(refusal.code === 'answer_unreadable' && { code: 'not_done' }) };
}

/**
 * What became of a change. Where its answer got lost, what `find` finds counts as the answer. For what would be done twice
 * when somebody asks for it again, pages take `doneOnce`.
 */
export async function settled<T, Found extends object | true = never>(
  request: Promise<T>,
  find?: Find<Found>,
): Promise<T | Found | Refusal> {
  const answer = await ask(request);
  if (!find || !isRefusal(answer) || !isUnclear(answer)) return answer;
  return judged(answer, await sought(find));
}

/** For what is done once however often it is asked for, such as a deletion: asked again where the answer got lost. */
export async function asOftenAsNeeded<T extends object>(request: () => Promise<T>): Promise<T | Refusal> {
  const answer = await ask(request());
  if (!isRefusal(answer) || !isUnclear(answer)) return answer;
  const again = await ask(request());
  if (!isRefusal(again)) return again;
  return judged<never>(answer, isUnclear(again) ? null : false);
}
