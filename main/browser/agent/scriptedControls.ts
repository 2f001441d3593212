/** What people press though it is no control by its kind: what a script listens on, and fields that only their label shows. */
import type { DomLayout, LayoutDocument } from './domLayout.ts';
import type { AxNode } from './inAppBrowserVisibility.ts';

const PAGE = new Set(['#document', 'HTML', 'BODY']);
const FIELDS = new Set(['INPUT', 'SELECT', 'TEXTAREA']);
/** Pages listen on whole parts of theirs, too: to count, to close what is open, or in place of all that is in them. */
const ROW_PX = 120;
const SIGN_PX = 48;
const PART_OF_PAGE = 0.5;
const SCREEN_PX = 1_000;

export function scriptedControls(layout: DomLayout) {
  const fieldsById = new Map<LayoutDocument, { fields: Map<string, number>; labels: Map<string, number> }>();
  function namedIn(doc: LayoutDocument) {
    let named = fieldsById.get(doc);
    if (named) return named;
    named = { fields: new Map(), labels: new Map() };
    for (let at = 0; at < doc.size; at++) {
      const name = doc.nodeName(at);
      if (FIELDS.has(name)) named.fields.set(doc.attribute(at, 'id') ?? '', at);
      if (name === 'LABEL') named.labels.set(doc.attribute(at, 'for') ?? '', at);
    }
    fieldsById.set(doc, named);
    return named;
  }
  const place = (id: number) => {
    const at = layout.locate(id);
    return at && { doc: layout.docs[at.doc]!, at: at.index };
  };
  const isWithin = (doc: LayoutDocument, outer: number, inner: number) => {
    let at = inner;
    while (at > outer) at = doc.parent(at);
    return at === outer;
  };

  function isWrittenOn(doc: LayoutDocument, from: number): boolean {
    for (let at = from + 1; at < doc.size && doc.parent(at) >= from; at++) if (doc.textValue(at).trim()) return true;
    return false;
  }

  /** Its field would be pressed itself if it were drawn. */
  function isLabelAlone(doc: LayoutDocument, label: number): boolean {
    const id = doc.attribute(label, 'for');
    const { fields } = namedIn(doc);
    const field = id ? fields.get(id) : [...fields.values()].find(one => isWithin(doc, label, one));
    return field !== undefined && !doc.style(field);
  }

  const isHandsOwn = (doc: LayoutDocument, at: number) => doc.isPointedAt(at) && !doc.isPointedAt(doc.parent(at));

  return {
    /**
     * The engine tells nothing of what only goes along with its line, such as a `span`. Those that show the hand are put around their
     * words again: the page may listen for all of them at once.
     */
    withSpans(nodes: readonly AxNode[]): readonly AxNode[] {
      const told = new Set(nodes.map(node => node.backendDOMNodeId));
      function spanAround(id: number | undefined): number | null {
        const found = id === undefined ? null : place(id);
        if (!found) return null;
        const { doc } = found;
        for (let at = doc.parent(found.at); at >= 0 && !told.has(doc.backendNodeId(at)); at = doc.parent(at)) {
          if (isHandsOwn(doc, at)) return doc.backendNodeId(at);
        }
        return null;
      }
      const spans = new Map<number, AxNode>();
      const moved = new Map<string, string>();
      for (const { nodeId, parentId = '', backendDOMNodeId } of nodes) {
        const id = spanAround(backendDOMNodeId);
        if (id === null) continue;
        const role = { type: 'role', value: 'generic' } as const;
        const span = { nodeId: `span ${id}`, parentId, ignored: false, role, backendDOMNodeId: id };
        spans.set(id, { ...span, childIds: [...(spans.get(id)?.childIds ?? []), nodeId] });
        moved.set(nodeId, span.nodeId);
      }
      const around = ({ childIds = [], ...node }: AxNode) => ({
        ...node,
        childIds: [...new Set(childIds.map(id => moved.get(id) ?? id))],
      });
      return spans.size === 0 ? nodes : [...nodes.map(around), ...spans.values()];
    },

    /**
     * What a small sign in a part that is pressed as a whole is called: the script that listens there often looks at what was
     * pressed in it. Empty for all else.
     */
    signOf(id: number, told: string): string {
      const found = place(id);
      const span = found?.doc.union(found.at);
      if (!found || !span || Math.max(span[2] - span[0], span[3] - span[1]) > SIGN_PX) return '';
      const { doc, at } = found;
      if (!doc.isPointedAt(at) || (doc.isClickable(at) && isWrittenOn(doc, at))) return '';
      return ['aria-label', 'title', 'alt'].map(name => doc.attribute(at, name)?.trim()).find(Boolean) ?? told;
    },

    /** `holdsControls`: something in it can be pressed by itself. */
    isPressable(id: number, holdsControls: () => boolean): boolean {
      const found = place(id);
      if (!found) return false;
      const { doc, at } = found;
      const isPointed = isHandsOwn(doc, at);
      if (!isPointed && !doc.isClickable(at)) return false;
      const span = doc.union(at);
      const own = doc.own(at);
      // What pops up often lies in a layer without a size, somewhere else.
      const isLayer = own !== null && (own[2] < 1 || own[3] < 1);
      if (!span || isLayer || PAGE.has(doc.nodeName(at))) return false;
      if (doc.nodeName(at) === 'LABEL') return isLabelAlone(doc, at);
      if (isPointed) return true;
      const [width, height] = [span[2] - span[0], span[3] - span[1]];
      if (holdsControls()) return height <= ROW_PX;
      return width * height < PART_OF_PAGE * doc.contentWidth * Math.min(doc.contentHeight, SCREEN_PX);
    },

    /** A switch is often drawn beside a box without a size, which its label works. */
    isShownByLabel(id: number): boolean {
      const found = place(id);
      if (found?.doc.nodeName(found.at) !== 'INPUT') return false;
      const { doc, at } = found;
      if (!/^(?:checkbox|radio|file)$/i.test(doc.attribute(at, 'type') ?? '')) return false;
      const named = namedIn(doc).labels.get(doc.attribute(at, 'id') || ' ');
      if (named !== undefined && doc.union(named)) return true;
      for (let outer = doc.parent(at); outer >= 0; outer = doc.parent(outer)) {
        if (doc.nodeName(outer) === 'LABEL') return doc.union(outer) !== null;
      }
      return false;
    },
  };
}
