import type { WindowChannel, WindowChannels } from '../../../../window-contract/channels.ts';
import type { Answer } from '../../../../window-contract/requests/request.ts';
import { type RequestHandlers, registerRequests } from '../requestRegistrar.ts';

/** Asks a subject's handlers as a page does that may send anything: through the table of requests. */
export function askAsPage(handlers: RequestHandlers<unknown>) {
  const held = new Map<string, (event: unknown, ...args: unknown[]) => unknown>();
  registerRequests({ handle: (channel, handler) => void held.set(channel, handler) }, handlers, { admits: () => true });
  return async <C extends WindowChannel>(channel: C, ...args: unknown[]): Promise<Answer<WindowChannels[C]>> =>
    held.get(channel)?.(null, ...args) as Promise<Answer<WindowChannels[C]>>;
}
