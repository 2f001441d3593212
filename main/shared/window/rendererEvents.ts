/** The one way by which an event reaches the window's page. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { isRecord } from '../../../shared/reading/read.ts';

export interface EventWindow {
  isDestroyed(): boolean;
  webContents: { send(channel: string, data: unknown): void };
}

export function createRendererEvents(window: () => EventWindow | null) {
  const chatEventContext = new AsyncLocalStorage<string>();
  return {
    /** Events of the chat that `work` and whatever it awaits send carry this conversation's id. */
    inConversation: <T>(sessionId: string, work: () => T): T => chatEventContext.run(sessionId, work),
    /** Without a live window the event is dropped: the page reads the state when it loads. */
    sendToRenderer(channel: string, data?: unknown): void {
      const target = window();
      if (!target || target.isDestroyed()) return;
      const sessionId = chatEventContext.getStore();
      const lacksSession = channel.startsWith('chat:') && isRecord(data) && data['sessionId'] === undefined;
      target.webContents.send(channel, lacksSession && sessionId ? { ...data, sessionId } : data);
    },
  };
}
