import { randomUUID } from 'node:crypto';
import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { privateSchemes, TOP_LEVEL } from '../session/schemes.ts';
import { type FromWatcher, pageWatcher, permissionRequests } from './pageWatcher.ts';
import { privateAddresses } from './privateAddresses.ts';
import { askedLines, LINES_ARE_ASKED_AT } from './socketLines.ts';
import { screenFacts } from './source.ts';

const WORLD = 'page watcher';

/** Listens in a page from a world of our own. `answer` tells the page that its request for a permission is decided. */
export async function watchPage(
  session: ProtocolSession,
  heard: (message: FromWatcher, frameId: string, answer: (id: number, granted: boolean) => void) => void,
): Promise<void> {
  const secret = randomUUID().replaceAll('-', '');
  const binding = `watch${secret}`;
  const frames = new Map<number, string>();
  session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
    if (name === WORLD) frames.set(id, (auxData as { frameId: string }).frameId);
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => frames.delete(executionContextId));
  session.on('Runtime.executionContextsCleared', () => frames.clear());
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const frameId = frames.get(executionContextId);
    if (name !== binding || frameId === undefined) return;
    heard(JSON.parse(payload) as FromWatcher, frameId, (id, granted) =>
      session.tell('Runtime.evaluate', {
        expression: `${binding}Answer(${id}, ${granted})`,
        contextId: executionContextId,
      }),
    );
  });
  const addScript = (source: string, worldName?: string) =>
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, ...(worldName && { worldName }) });
  await Promise.all([
    session.send('Runtime.addBinding', { name: binding, executionContextName: WORLD }),
    addScript(`(${askedLines})('${LINES_ARE_ASKED_AT}')`),
    addScript(`(${permissionRequests})('${secret}')`),
    addScript(`(${privateAddresses})(${JSON.stringify(privateSchemes())}, '${TOP_LEVEL}')`),
    addScript(`(${pageWatcher})('${binding}', '${secret}', ${screenFacts.scale})`, WORLD),
  ]);
}
