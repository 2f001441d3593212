/** The one place from which the pages reach the main process. */
import { isRecord } from '../../shared/reading/read.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { rendererEventChannels } from '../../window-contract/events.ts';
import { withEarlyEvents } from './earlyEvents.ts';

/** Put there by the window bridge before any script of the page runs. */
const { veskbrell } = globalThis as unknown as { veskbrell?: WindowApi };
export const { api, allListen, forgetEvents } = veskbrell
  ? withEarlyEvents(veskbrell, rendererEventChannels)
  : { api: {} as WindowApi, allListen() {}, forgetEvents() {} };

/** What every request answers that did not do what was asked. */
export interface Refusal {
  success: false;
  error?: string;
  code?: string;
  status?: number;
  retryAfterMs?: number;
}

export const isRefusal = (answer: unknown): answer is Refusal => isRecord(answer) && answer['success'] === false;

/** The answer, or a refusal where the request was rejected: `const answer = await ask(api.conversation.list())`. */
export async function ask<T>(request: Promise<T>): Promise<T | Refusal> {
  try {
    return await request;
  } catch (error) {
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
}
