import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { browser } from '../chromium/running.ts';
import { Emitter } from '../session/emitter.ts';
import { start } from '../session/settings.ts';
import type { WebContentsEvents } from './pageEvents.ts';
import type { PagePlace } from './place.ts';

/** What menus do with a page. */
export abstract class PageCommands extends Emitter<WebContentsEvents> {
  #hasDevTools = false;

  /** For the stand-in itself: does something with the page unless it has gone. */
  abstract tell(act: (session: ProtocolSession) => unknown): void;

  abstract readonly place: Pick<PagePlace, 'typedInto'>;

  #edit(command: string) {
    this.tell(async session => {
      // It may have been given the keys only now.
      await this.place.typedInto(session);
      session.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
    });
  }

  undo = () => this.#edit('Undo');
  redo = () => this.#edit('Redo');
  cut = () => this.#edit('Cut');
  copy = () => this.#edit('Copy');
  paste = () => this.#edit('Paste');
  pasteAndMatchStyle = () => this.#edit('PasteAndMatchStyle');
  delete = () => this.#edit('Delete');
  selectAll = () => this.#edit('SelectAll');

  replaceMisspelling(text: string) {
    this.tell(session => session.tell('Input.insertText', { text }));
  }

  copyImageAt(x: number, y: number) {
    this.tell(session =>
      session.tell('Runtime.evaluate', { expression: `(${copyImage})(${x}, ${y})`, userGesture: true }),
    );
  }

  /** Of the system's dictionary, which no page here reaches. */
  showDefinitionForSelection() {}

  stop() {
    this.tell(session => session.tell('Page.stopLoading'));
  }

  abstract focus(): void;

  openDevTools(_options?: Electron.OpenDevToolsOptions) {
    if (this.#hasDevTools) return;
    this.#hasDevTools = true;
    // Without a screen nobody could look at them.
    if (!start.headless) this.tell(() => browser().tell('Target.openDevTools', { targetId: this.targetId() }));
    this.emit('devtools-opened');
  }

  closeDevTools() {
    if (!this.#hasDevTools) return;
    this.#hasDevTools = false;
    this.emit('devtools-closed');
  }

  isDevToolsOpened = () => this.#hasDevTools;

  protected abstract targetId(): string;
}

async function copyImage(x: number, y: number) {
  const image = document.elementsFromPoint(x, y).find(element => element instanceof HTMLImageElement);
  if (!image) return;
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  canvas.getContext('2d')!.drawImage(image, 0, 0);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob({ type: 'image/png' }) })]);
}
