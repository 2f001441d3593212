import type { WebFrameMain } from './page/frames.ts';
import type { PreloadLine } from './page/preloadLine.ts';
import type { FromPage } from './page/preloadWorld.ts';
import { Emitter } from './session/emitter.ts';
import type { WebContents } from './webContents.ts';

export interface IpcMainInvokeEvent {
  type: 'frame';
  sender: WebContents;
  /** Null once the frame has gone. */
  readonly senderFrame: WebFrameMain | null;
  frameId: number;
  processId: number;
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}

export interface IpcMainEvent extends IpcMainInvokeEvent {
  reply(channel: string, ...args: unknown[]): void;
}

// biome-ignore lint/suspicious/noExplicitAny: the arguments are whatever the page sent, as in Electron's own types.
type Arguments = any[];
type InvokeHandler = (event: IpcMainInvokeEvent, ...args: Arguments) => unknown;
type Channels = Record<string, [event: IpcMainEvent, ...args: Arguments]>;

class IpcMain extends Emitter<Channels> {
  readonly #handlers = new Map<string, InvokeHandler>();

  handle(channel: string, handler: InvokeHandler) {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    if (typeof handler !== 'function')
      throw new TypeError(`Expected handler to be a function, but found ${typeof handler}`);
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string) {
    this.#handlers.delete(channel);
  }

  /** For the stand-in itself. */
  async receive(contents: WebContents, frame: WebFrameMain, from: PreloadLine, message: FromPage) {
    const event: IpcMainInvokeEvent = {
      type: 'frame',
      sender: contents,
      get senderFrame() {
        return frame.isDestroyed() || frame.line !== from ? null : frame;
      },
      frameId: frame.frameTreeNodeId,
      processId: contents.getOSProcessId(),
      preventDefault() {},
      defaultPrevented: false,
    };
    if (message.type === 'send') {
      const reply = (channel: string, ...args: unknown[]) => frame.send(channel, ...args);
      this.emit(
        message.channel,
        Object.defineProperties({ reply }, Object.getOwnPropertyDescriptors(event)) as IpcMainEvent,
        ...message.args,
      );
      return;
    }
    if (message.type !== 'invoke') return;
    const { id, channel, args } = message;
    // The document that asked may have gone; then nobody hears it.
    const answer = (failed: boolean, value: unknown) => from.tell({ type: 'answer', id, failed, value });
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) {
        console.error(`No handler registered for '${channel}'`);
        return answer(true, failure(channel, new Error(`No handler registered for '${channel}'`)));
      }
      answer(false, await handler(event, ...args));
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error);
      answer(true, failure(channel, error));
    }
  }
}

const failure = (channel: string, error: unknown) => new Error(`Error invoking remote method '${channel}': ${error}`);

export const ipcMain = new IpcMain();
