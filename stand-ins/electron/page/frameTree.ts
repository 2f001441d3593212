import type { EventOf, Session as ProtocolSession } from '../chromium/connection.ts';
import { connection } from '../chromium/running.ts';
import type { WebContents } from '../webContents.ts';
import { WebFrameMain } from './frames.ts';
import { frameOwners } from './pages.ts';
import { noPeerCalls } from './peerCalls.ts';
import { PreloadLine } from './preloadLine.ts';
import type { FromPage } from './preloadWorld.ts';
import { askedLines, LINES_ARE_ASKED_AT } from './socketLines.ts';
import { hasPageHalf, type PreloadScript, pageHalf, preloadHalf, WORLD } from './source.ts';
import { structuredText } from './structuredText.ts';
import { watchPage } from './watchPage.ts';

const text = structuredText();
let lastFrameNumber = 0;

export interface FrameEvents {
  navigated(frame: WebFrameMain, facts: EventOf<'Page.frameNavigated'>['frame'], session: ProtocolSession): void;
  navigatedInside(frame: WebFrameMain): void;
  removed(frame: WebFrameMain): void;
  heard(frame: WebFrameMain, from: PreloadLine, message: FromPage): void;
  watched: Parameters<typeof watchPage>[1];
  /** Whether pages may call other computers directly. */
  hasPeerCalls(): boolean;
}

/** The frames of a page and the preload scripts in them. Frames of other sites are protocol sessions of their own. */
export class FrameTree {
  readonly main: WebFrameMain;
  readonly #owner: WebContents;
  readonly #preload: PreloadScript | null;
  readonly #events: FrameEvents;

  constructor(owner: WebContents, preload: PreloadScript | null, events: FrameEvents) {
    this.#owner = owner;
    this.#preload = preload;
    this.#events = events;
    this.main = this.#newFrame('', null);
  }

  #newFrame(id: string, parent: WebFrameMain | null) {
    return new WebFrameMain(id, ++lastFrameNumber, parent);
  }

  begin(mainFrameId: string) {
    this.main.id = mainFrameId;
    frameOwners.add(this.#owner, this.main);
  }

  end() {
    for (const frame of frameOwners.of(this.#owner)) {
      frame.end();
      frameOwners.remove(frame);
    }
  }

  /** Resolves when the next document of this session starts with all that belongs to it. */
  async attach(session: ProtocolSession, isApart = false): Promise<void> {
    this.#listenToFrames(session);
    this.#listenToContexts(session);
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const inner = connection().session(sessionId);
      if (targetInfo.type === 'iframe') this.attach(inner, true).catch(() => {});
      else inner.tell('Runtime.evaluate', { expression: `(${askedLines})('${LINES_ARE_ASKED_AT}')` });
      inner.tell('Runtime.runIfWaitingForDebugger');
    });
    const preload = this.#preload;
    const addScript = (source: string, worldName?: string) =>
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, ...(worldName && { worldName }) });
    await Promise.all([
      watchPage(session, (message, ...more) =>
        this.#events.watched(message.type === 'input' ? { ...message, isApart } : message, ...more),
      ),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // A worker is paused whether it is named here or not, and only who is told of it can let it go on.
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      }),
      preload && session.send('Runtime.addBinding', { name: preload.facts.send, executionContextName: WORLD }),
      !this.#events.hasPeerCalls() && addScript(`(${noPeerCalls})()`),
      // In this order: the half in the page's own world must hear what the preload script shows it.
      preload && hasPageHalf(preload) && addScript(pageHalf(preload)),
      preload && addScript(preloadHalf(preload), WORLD),
    ]);
  }

  #listenToFrames(session: ProtocolSession) {
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      if (frameOwners.get(frameId)) return;
      const parent = frameOwners.get(parentFrameId)?.frame ?? this.main;
      frameOwners.add(this.#owner, this.#newFrame(frameId, parent));
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      const frame = frameOwners.get(frameId)?.frame;
      // A swapped frame lives on in another process.
      if (!frame || reason === 'swap') return;
      frame.end();
      frameOwners.remove(frame);
      this.#events.removed(frame);
    });
    session.on('Page.frameNavigated', ({ frame: facts }) => {
      const frame = frameOwners.get(facts.id)?.frame;
      if (!frame) return;
      frame.navigated((facts.unreachableUrl ?? facts.url) + (facts.urlFragment ?? ''), facts.name);
      this.#events.navigated(frame, facts, session);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = frameOwners.get(frameId)?.frame;
      if (!frame) return;
      frame.navigated(url, frame.name);
      this.#events.navigatedInside(frame);
    });
  }

  #listenToContexts(session: ProtocolSession) {
    session.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      const { frameId, isDefault } = auxData as { frameId: string; isDefault: boolean };
      const frame = frameOwners.get(frameId)?.frame;
      if (isDefault && frame) frame.world = { session, id };
    });
    const preload = this.#preload?.facts;
    if (!preload) return;
    const lines = new Map<number, { frame: WebFrameMain; line: PreloadLine }>();
    const leave = (id: number) => {
      const left = lines.get(id);
      lines.delete(id);
      if (left && left.frame.line === left.line) left.frame.line = null;
    };
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = frameOwners.get((context.auxData as { frameId: string }).frameId)?.frame;
      if (context.name !== WORLD || !frame) return;
      const line = new PreloadLine(session, context.id, preload.receive);
      lines.set(context.id, { frame, line });
      frame.line = line;
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => leave(executionContextId));
    session.on('Runtime.executionContextsCleared', () => [...lines.keys()].forEach(leave));
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const from = lines.get(executionContextId);
      if (name !== preload.send || !from || from.frame.line !== from.line) return;
      this.#events.heard(from.frame, from.line, text.read(payload) as FromPage);
    });
  }
}
