import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { ProtocolError, type Session } from '../chromium/connection.ts';
import { runningChromium } from '../chromium/running.ts';
import type { GivenFile, ToPage } from './preloadWorld.ts';
import { structuredText } from './structuredText.ts';

const text = structuredText();
/** The debugging line is slow, and a message of some hundred megabytes ends the browser. Files are neither. */
const LONGEST_LINE = 1024 * 1024;

interface Outgoing {
  line: string;
  long: Uint8Array[];
}

/** The way to the preload script of one document. What is said arrives in its order, or never. */
export class PreloadLine {
  readonly session: Session;
  readonly contextId: number;
  readonly #receive: string;
  #outgoing: Outgoing[] = [];
  #isSending = false;

  constructor(session: Session, contextId: number, receive: string) {
    this.session = session;
    this.contextId = contextId;
    this.#receive = receive;
  }

  /** The value is read at once, as it is now. */
  tell(message: ToPage) {
    const long: Uint8Array[] = [];
    this.#outgoing.push({ line: text.write(message, long), long });
    if (this.#isSending) return;
    this.#isSending = true;
    // What is said within one turn travels together.
    queueMicrotask(() =>
      this.#send().catch(error => {
        // With the document gone there is nobody left to tell.
        if (!(error instanceof ProtocolError)) throw error;
      }),
    );
  }

  async #send() {
    while (this.#outgoing.length > 0) {
      const until = this.#outgoing.findIndex(({ line, long }) => long.length > 0 || line.length > LONGEST_LINE);
      const short = this.#outgoing.splice(0, until === -1 ? this.#outgoing.length : until);
      if (short.length > 0) {
        const lines = short.map(({ line }) => ({ value: line }));
        this.#call(`function(...lines) { lines.forEach(line => ${this.#receive}(line)) }`, lines).catch(() => {});
      }
      const next = until === -1 ? undefined : this.#outgoing.shift();
      if (next) await this.#sendAsFile(next);
    }
    this.#isSending = false;
  }

  async #sendAsFile({ line, long }: Outgoing) {
    const written = Buffer.from(line);
    const path = await runningChromium()!.leaveFile([written, ...long]);
    try {
      const { result } = await this.session.send('Runtime.evaluate', {
        expression: `Object.assign(document.createElement('input'), { type: 'file' })`,
        contextId: this.contextId,
      });
      await this.session.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId! });
      await this.#call(`function(input, length) { return ${this.#receive}File(input.files[0], length) }`, [
        { objectId: result.objectId! },
        { value: written.length },
      ]);
    } finally {
      await rm(path, { force: true });
    }
  }

  /** The paths behind files that the page is about to get: a preload script may ask for them. */
  announceFiles(paths: string[]) {
    const files: GivenFile[] = paths.map(path => {
      const { size, mtimeMs } = statSync(path);
      return { name: basename(path), size, lastModified: Math.floor(mtimeMs), path };
    });
    return this.#call(`function(files) { ${this.#receive}Given(files) }`, [{ value: files }]);
  }

  #call(functionDeclaration: string, values: ({ value: unknown } | { objectId: string })[]) {
    return this.session.send('Runtime.callFunctionOn', {
      functionDeclaration,
      executionContextId: this.contextId,
      arguments: values,
      awaitPromise: true,
    });
  }
}
