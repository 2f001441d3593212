/**
 * Whether a page that was made to be looked at is only read: it has no field, and no script can run there that would bring one;
 * or whether it listens to the keys, as a game does. The engine is asked, since neither an address nor the kind of a result
 * tells.
 */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { pause, systemClock } from '../../../shared/clock.ts';
import { Latest } from '../../../shared/latest.ts';
import { onlyRead, type Read } from '../window/windowKeys.ts';
import { CDP_VERSION } from './keepDrawn.ts';

const WRITTEN_IN = [
  'textarea',
  'select',
  'input[not(@type="checkbox")]',
  '@contenteditable',
  'iframe',
  'object',
  'embed',
];
/** A blank presses it, or plays it. */
const PRESSED = ['video', 'audio', 'input', 'button', 'summary'];
const oneOf = (elements: readonly string[]) => elements.map(one => `//${one}`).join('|');

/** What was pressed has done its work by then. */
const STARTS_MS = 100;

/** Neither as an element nor as an attribute. */
export function bansScripts(policy: string): boolean {
  const sources = new Map(
    policy.split(';').map(directive => {
      const [name = '', ...its] = directive.trim().split(/\s+/);
      return [name, its.join(' ')];
    }),
  );
  const common = sources.get('script-src') ?? sources.get('default-src');
  return ['elem', 'attr'].every(kind => (sources.get(`script-src-${kind}`) ?? common) === "'none'");
}

interface Facts {
  /** Null where one may write. */
  read: Read | null;
  hearsKeys: boolean;
}

async function factsOf({ debugger: protocol }: Pick<WebContents, 'debugger'>): Promise<Facts | null> {
  const ask = async <Answer>(method: string, params?: Record<string, unknown>) =>
    (await protocol.sendCommand(method, params)) as Answer;
  async function hearsKeys() {
    for (const expression of ['window', 'document']) {
      const { result } = await ask<Protocol.Runtime.EvaluateResponse>('Runtime.evaluate', { expression });
      if (!result.objectId) continue;
      const { listeners } = await ask<Protocol.DOMDebugger.GetEventListenersResponse>('DOMDebugger.getEventListeners', {
        objectId: result.objectId,
        depth: -1,
      });
      if (listeners.some(({ type }) => type.startsWith('key'))) return true;
    }
    return false;
  }
  try {
    protocol.attach(CDP_VERSION);
    try {
      const { frameTree } = await ask<Protocol.Page.GetFrameTreeResponse>('Page.getFrameTree');
      const { status } = await ask<Protocol.Network.GetSecurityIsolationStatusResponse>(
        'Network.getSecurityIsolationStatus',
        { frameId: frameTree.frame.id },
      );
      if (!status.csp?.some(one => one.isEnforced && bansScripts(one.effectiveDirectives)))
        return { read: null, hearsKeys: await hearsKeys() };
      await ask('DOM.enable');
      const has = async (elements: readonly string[]) => {
        const query = oneOf(elements);
        return (await ask<Protocol.DOM.PerformSearchResponse>('DOM.performSearch', { query })).resultCount > 0;
      };
      if (await has(WRITTEN_IN)) return { read: null, hearsKeys: false };
      const { cssContentSize, cssLayoutViewport } =
        await ask<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics');
      const usesBlanks = cssContentSize.height > cssLayoutViewport.clientHeight || (await has(PRESSED));
      return { read: { usesBlanks }, hearsKeys: false };
    } finally {
      protocol.detach();
    }
  } catch {
    // It has gone, or somebody else looks into it.
    return null;
  }
}

/**
 * From now on letters typed there are meant for the chat, as long as the page is only read and not used for anything else.
 * `readNow`: whether one reads in a page where one could write as well.
 */
export function followReading(page: WebContents, readNow: () => Read | null, isUsed = () => false): void {
  const looks = new Latest();
  let facts: Facts | null = null;
  page.on('did-navigate', () => {
    looks.end();
    facts = null;
  });
  async function look() {
    const turn = looks.next();
    const answer = await factsOf(page);
    if (turn.current) facts = answer;
  }
  page.on('did-finish-load', look);
  // Many games listen only once they were started.
  page.on('before-mouse-event', async (_event, { type }) => {
    if (type !== 'mouseUp' || facts?.read) return;
    await pause(systemClock, STARTS_MS);
    void look();
  });
  onlyRead.set(page, () => (isUsed() || !facts || facts.hearsKeys ? null : (facts.read ?? readNow())));
}
