import { windowActivityOf } from '../device-node/polling/idlePollPolicy.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow } from '../shared/processWide.wiring.ts';
import { type Chat, type ChatOptions, openChat } from './chat.ts';
import { chatHandlers } from './chatHandlers.ts';

export const openDesktopChat = (hub: Omit<ChatOptions, 'bases' | 'fetchJson' | 'log'>): Chat =>
  openChat({
    ...hub,
    bases: CORE_REQUEST_BASES,
    fetchJson,
    log: { hub: logger.of('ipc'), durableRun: logger.of('durable-run') },
  });

export const desktopChatHandlers = (chat: Chat) =>
  chatHandlers(chat, { windowHidden: () => windowActivityOf(mainWindow()) === 'hidden' });
