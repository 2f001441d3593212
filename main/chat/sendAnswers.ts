/** What the window is told of a message that did not become a run. */
import { isAssistantRunContractFailure } from '../../core-adapter/fact-forms/assistantRunErrors.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import { AUTHENTICATION_CHANGED, AuthenticationChanged } from './heldConversations.ts';
import { RunCreateHttpError } from './runCreateBody.ts';

export const UNREACHABLE = 'core_unreachable';

export const failedAnswer = (errorCode: string, error: string): ChatSendAnswer => ({
  success: false,
  errorCode,
  error,
});

const STOPPED: Readonly<Record<string, ChatSendAnswer>> = {
  replaced: failedAnswer('replaced', 'A newer message was sent before this one was on its way.'),
  stopped: failedAnswer('stopped', 'The message was stopped before it was sent.'),
  destroy: failedAnswer('destroy', 'VeskBrell is closing.'),
};

/** It was given up before Core had it. */
export const stoppedAnswer = ({ reason }: AbortSignal): ChatSendAnswer =>
  STOPPED[String(reason)] ??
  failedAnswer(
    reason instanceof AuthenticationChanged ? AUTHENTICATION_CHANGED : 'conversation_ended',
    reason instanceof Error ? reason.message : String(reason),
  );

/** Core may have taken it. */
export function unclearAnswer(error: unknown): ChatSendAnswer {
  if (error instanceof RunCreateHttpError) {
    const { code, status, message, retryAt } = error;
    return { ...failedAnswer(code ?? `http_${status}`, message), ...(retryAt !== undefined && { retryAt }) };
  }
  return isAssistantRunContractFailure(error)
    ? failedAnswer('assistant_run_unreadable', 'The answer of VeskBrell could not be read.')
    : failedAnswer(UNREACHABLE, 'VeskBrell could not be reached.');
}
