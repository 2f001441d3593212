import type { WindowChannel, WindowChannels } from '../../../../window-contract/channels.ts';
import type { Answer } from '../../../../window-contract/requests/request.ts';
import { type RequestHandlers, registerRequests, type TrustedRequests } from '../requestRegistrar.ts';

/** Asks a subject's handlers as a page does that may send anything: through the table of requests. */
export function askAsPage<Event = null>(handlers: RequestHandlers<Event>, event = null as Event) {
  const held = new Map<string, (event: Event, ...args: unknown[]) => unknown>();
  const gate: TrustedRequests<Event> = { handle: (channel, handler) => void held.set(channel, handler) };
  registerRequests(gate, handlers, { admits: () => true });
  return async <C extends WindowChannel>(channel: C, ...args: unknown[]): Promise<Answer<WindowChannels[C]>> =>
    held.get(channel)?.(event, ...args) as Promise<Answer<WindowChannels[C]>>;
}
