/** Finds every field of a page whose content must not be in a picture or text, through frames and shadow trees. */
import type { Protocol } from 'devtools-protocol';
import { inAppBrowserSensitiveFieldOfNameV1 } from '../../../core-contracts/browser/actionRisk.ts';
import { sensitiveOfAttributes } from '../../shared/pictures/secureFields.ts';
import { orNull } from './calls.ts';
import type { Cdp, PageTab } from './pageAccess.ts';
import { type Box, layoutViewport, quadBox } from './targets.ts';

type DomNode = Protocol.DOM.Node;

const MAX_DEPTH = 512;

export function walkDom(node: DomNode | undefined, visit: (node: DomNode) => void, depth = 0): void {
  if (!node || depth > MAX_DEPTH) return;
  visit(node);
  for (const child of node.children ?? []) walkDom(child, visit, depth + 1);
  for (const root of node.shadowRoots ?? []) walkDom(root, visit, depth + 1);
  walkDom(node.contentDocument, visit, depth + 1);
}

/** Also by what the field is called: many sites give theirs no other sign. */
export function isSecureField(attribute: (name: string) => string | null | undefined, label = ''): boolean {
  const [type = '', autocomplete = '', role = ''] = ['type', 'autocomplete', 'role'].map(name => attribute(name) ?? '');
  if (sensitiveOfAttributes({ type, autocomplete, role })) return true;
  if (/^(?:submit|button|reset|image|checkbox|radio|file|hidden|search)$/i.test(type)) return false;
  // A forgotten password is asked about by mail.
  const own = type.toLowerCase() === 'email' ? [] : ['name', 'id'];
  const names = ['aria-label', 'placeholder', ...own].map(name => (attribute(name) ?? '').replace(/[-_]+/g, ' '));
  return [label, ...names].some(name => inAppBrowserSensitiveFieldOfNameV1(name) !== null);
}

const attributesOf = ({ attributes = [] }: DomNode) => {
  const map = new Map<string, string>();
  for (let at = 0; at < attributes.length; at += 2) map.set(attributes[at]!, attributes[at + 1] ?? '');
  return (name: string) => map.get(name);
};

const isField = ({ nodeName }: DomNode) => /^(?:input|textarea|select)$/i.test(nodeName);

/** The words of each label, by the field that it holds or names. */
function labelsIn(root: DomNode): Map<number | string, string> {
  const labels = new Map<number | string, string>();
  walkDom(root, label => {
    if (label.nodeName !== 'LABEL') return;
    const words: string[] = [];
    let field: number | undefined;
    walkDom(label, node => {
      if (node.nodeName === '#text') words.push(node.nodeValue);
      else if (isField(node)) field ??= node.backendNodeId;
    });
    const named = attributesOf(label)('for') || field;
    if (named !== undefined) labels.set(named, words.join(' '));
  });
  return labels;
}

const isFrame = ({ nodeName }: DomNode) => /^i?frame$/i.test(nodeName);
const boxOfNode = async (cdp: Cdp, backendNodeId: number, side: 'border' | 'content') =>
  quadBox((await orNull(cdp('DOM.getBoxModel', { backendNodeId })))?.model?.[side]);

/** In CSS pixels of the viewport. Frames that cannot be read count whole. Null when the page itself cannot be. */
export async function secureFieldBoxes({ cdp, frames }: Pick<PageTab, 'cdp' | 'frames'>): Promise<Box[] | null> {
  const found: Box[] = [];

  async function scan(
    of: Cdp,
    corner: { x: number; y: number },
    inner: readonly { frameId: string; cdp: Cdp }[] | null,
  ) {
    const { root } = await of('DOM.getDocument', { depth: -1, pierce: true });
    const fields: number[] = [];
    const closed: DomNode[] = [];
    const labels = labelsIn(root);
    walkDom(root, node => {
      if (isFrame(node) && !node.contentDocument) closed.push(node);
      if (!isField(node)) return;
      const attributes = attributesOf(node);
      const label = labels.get(node.backendNodeId) ?? labels.get(attributes('id') ?? '');
      if (isSecureField(attributes, label)) fields.push(node.backendNodeId);
    });
    const add = (box: Box | null) => void (box && found.push({ ...box, x: box.x + corner.x, y: box.y + corner.y }));
    await Promise.all(fields.map(async id => add(await boxOfNode(of, id, 'border'))));
    if (closed.length === 0) return;
    const others = inner ?? (await orNull(frames())) ?? [];
    for (const node of closed) {
      const place = await boxOfNode(of, node.backendNodeId, 'content');
      // Not drawn: there is nothing to hide.
      if (!place) continue;
      const frame = others.find(({ frameId }) => frameId === node.frameId);
      const isRead =
        frame &&
        (await orNull(
          (async () => {
            const { width, height } = layoutViewport(await frame.cdp('Page.getLayoutMetrics'));
            // Turned or scaled, its fields lie elsewhere than this would reckon. A bar to scroll by takes a little.
            if (Math.abs(width - place.width) > 20 || Math.abs(height - place.height) > 20) return null;
            await scan(frame.cdp, { x: place.x + corner.x, y: place.y + corner.y }, []);
            return true;
          })(),
        ));
      if (!isRead) add(await boxOfNode(of, node.backendNodeId, 'border'));
    }
  }

  return orNull(scan(cdp, { x: 0, y: 0 }, null).then(() => found));
}
