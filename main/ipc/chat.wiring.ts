import { windowActivityOf } from '../device-node/idlePollPolicy.ts';
import { logger } from '../shell/logger.ts';
import { mainWindow } from '../shell/processWide.ts';
import { type Chat, type ChatOptions, openChat } from './chat.ts';
import { chatHandlers } from './chatHandlers.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';
import { fetchJson } from './fetchJson.ts';

export const openDesktopChat = (hub: Omit<ChatOptions, 'bases' | 'fetchJson' | 'log'>): Chat =>
  openChat({
    ...hub,
    bases: CORE_REQUEST_BASES,
    fetchJson,
    log: { hub: logger.of('ipc'), durableRun: logger.of('durable-run') },
  });

export const desktopChatHandlers = (chat: Chat) =>
  chatHandlers(chat, { windowHidden: () => windowActivityOf(mainWindow()) === 'hidden' });
