import { installAssistantRunDiagnosticsSink } from '../../core-adapter/fact-forms/assistantRunDiagnostics.ts';
import { windowActivityOf } from '../device-node/polling/idlePollPolicy.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, onWake } from '../shared/processWide.wiring.ts';
import { type ChatOptions, openChat } from './chat.ts';
import { chatHandlers } from './chatHandlers.ts';

export function openDesktopChat(hub: Omit<ChatOptions, 'bases' | 'fetchJson' | 'windowHidden' | 'onWake' | 'log'>) {
  const runStream = logger.of('run-stream');
  // What this build could not read of a run. Each kind is told once.
  installAssistantRunDiagnosticsSink(({ code, ...about }) => runStream.info(code, about));
  const chat = openChat({
    ...hub,
    bases: CORE_REQUEST_BASES,
    fetchJson,
    windowHidden: () => windowActivityOf(mainWindow()) === 'hidden',
    onWake,
    log: { hub: logger.of('ipc'), durableRun: logger.of('durable-run') },
  });
  return { ...chat, handlers: chatHandlers(chat) };
}
