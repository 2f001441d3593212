import { isRecord, own } from '../../../shared/reading/read.ts';
import type { WindowChannel, WindowChannels } from '../../../window-contract/channels.ts';
import { windowChannels } from '../../../window-contract/channels.ts';
import type { Answer, Arguments, IpcAnswer } from '../../../window-contract/requests/request.ts';
import { followingLoss } from '../platform/lostAnswers.ts';
import { untrustedSenderResult } from './trustedIpc.ts';

/** The gate that lets only the window's own page through. */
export interface TrustedRequests<Event> {
  handle(channel: string, handler: (event: Event, ...args: unknown[]) => unknown): void;
}

export type RequestHandler<C extends WindowChannel, Event> = (
  event: Event,
  ...args: Arguments<WindowChannels[C]>
) => Answer<WindowChannels[C]> | Promise<Answer<WindowChannels[C]>>;

export type RequestHandlers<Event> = { [C in WindowChannel]?: RequestHandler<C, Event> };

type Plain = Readonly<Record<string, (...args: never[]) => unknown>>;

/** Handlers that need only their arguments. */
export function withoutEvent<Handlers extends Plain>(handlers: Handlers) {
  const entries = Object.entries(handlers).map(([channel, handler]) => {
    return [channel, (_event: unknown, ...args: never[]) => handler(...args)];
  });
  return Object.fromEntries(entries) as {
    [C in keyof Handlers]: (event: unknown, ...args: Parameters<Handlers[C]>) => ReturnType<Handlers[C]>;
  };
}

export const INVALID_ARGUMENTS: IpcAnswer = {
  success: false,
  status: 400,
  code: 'request_arguments_invalid',
  error: 'This request is not valid.',
};

/** What the page gets instead of an exception. */
export function failureAnswer(error: unknown): IpcAnswer {
  const retryAt = isRecord(error) ? own(error, 'retryAt') : null;
  return {
    success: false,
    error: error instanceof Error ? error.message : String(error),
    // There were too many requests: this one can be made later.
    ...(typeof retryAt === 'number' && { code: 'http_429', retryAfterMs: Math.max(0, retryAt - Date.now()) }),
  };
}

const isFailure = (answer: unknown): answer is object =>
  isRecord(answer) && (answer['success'] === false || answer['ok'] === false);

/** What a subject asks of a sender, for its guarded rows, beyond what the gate asks of everyone. */
export interface RequestGuard<Event> {
  admits(event: Event): boolean | Promise<boolean>;
  /** Answers in the handler's place, for a subject with a refusal of its own. */
  refused?(channel: WindowChannel): unknown;
}

/** Registers handlers of the window's requests: none without its row in the table, so none without a reader. */
export function registerRequests<Event>(
  gate: TrustedRequests<Event>,
  handlers: RequestHandlers<NoInfer<Event>>,
  guard?: RequestGuard<NoInfer<Event>>,
): void {
  async function isAdmitted(event: Event): Promise<boolean> {
    try {
      return (await guard?.admits(event)) === true;
    } catch {
      return false;
    }
  }
  for (const [channel, handler] of Object.entries(handlers)) {
    const row = windowChannels[channel as WindowChannel];
    const answer = handler as (event: Event, ...args: unknown[]) => unknown;
    /** Where a refusal would read as a yes, the page's promise rejects. */
    const refused = (why: unknown) => {
      if (row.rejects && isRecord(why)) throw new Error(String(why['code']));
      return why;
    };
    gate.handle(channel, async (event, ...sent) => {
      if (row.guarded && !(await isAdmitted(event))) {
        return refused(guard?.refused?.(channel as WindowChannel) ?? untrustedSenderResult());
      }
      const work = followingLoss(async () => {
        try {
          const args = row.readArguments(sent);
          return args ? await answer(event, ...args) : (row.refusal ?? refused(INVALID_ARGUMENTS));
        } catch (error) {
          if (row.rejects) throw error;
          return failureAnswer(error);
        }
      });
      const given = await work.answer;
      return work.isLost() && isFailure(given) ? { ...given, unclear: true } : given;
    });
  }
}
