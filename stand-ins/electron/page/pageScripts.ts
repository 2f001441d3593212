import type { Session as ProtocolSession } from '../chromium/connection.ts';

export async function evaluate(session: ProtocolSession, code: string, userGesture: boolean, contextId?: number) {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: code,
    userGesture,
    awaitPromise: true,
    returnByValue: true,
    ...(contextId !== undefined && { contextId }),
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as unknown;
}

/** Runs code in a page, in its own world or in one that its scripts cannot reach. */
export class PageScripts {
  readonly #styles = new Map<string, string>();
  #lastKey = 0;

  run = (session: ProtocolSession, code: string, userGesture: boolean) => evaluate(session, code, userGesture);

  async runApart(
    session: ProtocolSession,
    frameId: string,
    worldId: number,
    scripts: Electron.WebSource[],
    userGesture: boolean,
  ) {
    // The same name gives the same world for as long as the document lives.
    const worldName = `isolated world ${worldId}`;
    const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName });
    let last: unknown;
    for (const { code } of scripts) last = await evaluate(session, code, userGesture, executionContextId);
    return last;
  }

  /** Also where the page runs no scripts. The style goes with the document. */
  async insertStyle(session: ProtocolSession, frameId: string, text: string): Promise<string> {
    await session.send('DOM.enable');
    await session.send('CSS.enable');
    // Else each call would give the one that the first has made.
    const { styleSheetId } = await session.send('CSS.createStyleSheet', { frameId, force: true });
    await session.send('CSS.setStyleSheetText', { styleSheetId, text });
    const key = `${++this.#lastKey}`;
    this.#styles.set(key, styleSheetId);
    return key;
  }

  async removeStyle(session: ProtocolSession, key: string) {
    const styleSheetId = this.#styles.get(key);
    this.#styles.delete(key);
    if (styleSheetId) await session.send('CSS.setStyleSheetText', { styleSheetId, text: '' });
  }
}
