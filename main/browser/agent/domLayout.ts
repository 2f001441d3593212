/** Where the elements of a page lie, and whether they can be seen: out of one snapshot of its layout. */
import type { Protocol } from 'devtools-protocol';

export const VISIBILITY_COMPUTED_STYLES = ['visibility', 'position', 'overflow-x', 'overflow-y'] as const;

export type DomSnapshotAnswer = Protocol.DOMSnapshot.CaptureSnapshotResponse;

/** Also asked for: what the pointer looks like over an element tells where a page expects a press. */
export const LAYOUT_STYLES = [...VISIBILITY_COMPUTED_STYLES, 'cursor'];
const CURSOR = LAYOUT_STYLES.indexOf('cursor');

export interface NodeStyle {
  visibility: string;
  position: string;
  overflowX: string;
  overflowY: string;
}
type Box = readonly [x: number, y: number, width: number, height: number];
type Span = [minX: number, minY: number, maxX: number, maxY: number];

export interface Location {
  doc: number;
  index: number;
}

/** By the places of its nodes: a node comes before all that it holds. */
export interface LayoutDocument {
  readonly size: number;
  nodeName(at: number): string;
  /** -1 for the root. */
  parent(at: number): number;
  backendNodeId(at: number): number;
  attribute(at: number, name: string): string | null;
  textValue(at: number): string;
  style(at: number): NodeStyle | null;
  own(at: number): Box | null;
  /** It listens for presses. */
  isClickable(at: number): boolean;
  /** The pointer becomes a hand over it. */
  isPointedAt(at: number): boolean;
  /** Around everything in it that has a size; null when nothing of it is drawn. */
  union(at: number): Readonly<Span> | null;
  readonly contentWidth: number;
  readonly contentHeight: number;
  /** The frame's element in the document around it. */
  owner: Location | null;
}

export interface HiddenRegion {
  kind: 'not_rendered' | 'collapsed' | 'offscreen';
  /** The highest node that is hidden for the same reason. */
  root: number;
}
export interface Overlay {
  backendNodeId: number;
  name: string;
}

export interface DomLayout {
  readonly docs: readonly LayoutDocument[];
  locate(backendNodeId: number): Location | null;
  has(backendNodeId: number): boolean;
  contains(ancestorId: number, nodeId: number): boolean;
  hiddenKind(backendNodeId: number): HiddenRegion | null;
  coveringOverlay(targetId: number, hitId: number): Overlay | null;
}

const MAX_CLIMB = 4_096;
const MAX_FRAMES = 16;
const OVERLAY_NAME = 60;
const NAMED_WITHIN = 600;
const TEXT_NODE = 3;

/** What has no box of its own and yet is no hidden thing. */
const EXEMPT_NODE_NAMES = new Set([
  ...['#document', 'HTML', 'BODY', 'HEAD', 'OPTION', 'OPTGROUP', 'AREA', 'MAP', 'SOURCE', 'TRACK', 'SLOT', 'BR', 'WBR'],
]);
const NON_VISIBLE_OVERFLOW = new Set(['hidden', 'clip', 'scroll', 'auto']);

function* upwards(doc: LayoutDocument, from: number) {
  for (let at = from, steps = 0; at >= 0 && steps < MAX_CLIMB; at = doc.parent(at), steps++) yield at;
}

function readDocument(
  { nodes, layout, contentWidth = 0, contentHeight = 0 }: Protocol.DOMSnapshot.DocumentSnapshot,
  strings: readonly string[],
): LayoutDocument {
  const parents = nodes.parentIndex ?? [];
  const size = parents.length;
  const text = (at: number | undefined) => (at === undefined || at < 0 ? '' : (strings[at] ?? ''));
  const layoutOf = new Int32Array(size).fill(-1);
  const clickable = new Set(nodes.isClickable?.index);
  const hand = strings.indexOf('pointer');
  const unions: (Span | null)[] = new Array(size).fill(null);
  for (const [at, node] of layout.nodeIndex.entries()) {
    if (layoutOf[node] === -1) layoutOf[node] = at;
    const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[at] ?? [];
    if (width > 0 && height > 0) join(unions, node, [x, y, x + width, y + height]);
  }
  // What a node holds comes after it, so going backwards each one is complete before its parent is.
  for (let at = size - 1; at > 0; at--) {
    const span = unions[at];
    if (span && parents[at]! >= 0) join(unions, parents[at]!, span);
  }
  return {
    size,
    contentWidth,
    contentHeight,
    owner: null,
    nodeName: at => text(nodes.nodeName?.[at]),
    parent: at => parents[at] ?? -1,
    backendNodeId: at => nodes.backendNodeId?.[at] ?? -1,
    attribute(at, name) {
      const pairs = nodes.attributes?.[at] ?? [];
      for (let one = 0; one < pairs.length; one += 2) if (strings[pairs[one]!] === name) return text(pairs[one + 1]);
      return null;
    },
    textValue: at => (nodes.nodeType?.[at] === TEXT_NODE ? text(nodes.nodeValue?.[at]) : ''),
    style(at) {
      const styles = layoutOf[at]! < 0 ? undefined : layout.styles[layoutOf[at]!];
      if (!styles) return null;
      const [visibility, position, overflowX, overflowY] = styles.map(text);
      return {
        visibility: visibility ?? '',
        position: position ?? '',
        overflowX: overflowX ?? '',
        overflowY: overflowY ?? '',
      };
    },
    own: at => (layoutOf[at]! < 0 ? null : ((layout.bounds[layoutOf[at]!] as unknown as Box | undefined) ?? null)),
    isClickable: at => clickable.has(at),
    isPointedAt: at => hand >= 0 && layoutOf[at]! >= 0 && layout.styles[layoutOf[at]!]?.[CURSOR] === hand,
    union: at => unions[at] ?? null,
  };
}

function join(unions: (Span | null)[], at: number, [minX, minY, maxX, maxY]: Readonly<Span>) {
  const span = unions[at];
  if (!span) {
    unions[at] = [minX, minY, maxX, maxY];
    return;
  }
  if (minX < span[0]) span[0] = minX;
  if (minY < span[1]) span[1] = minY;
  if (maxX > span[2]) span[2] = maxX;
  if (maxY > span[3]) span[3] = maxY;
}

const isPositioned = (style: NodeStyle | null) =>
  style !== null && style.position !== '' && style.position !== 'static';

/** The container without height or width that cuts away what the node shows, as a closed accordion does. */
function collapsedContainer(doc: LayoutDocument, from: number): number | null {
  let isEscaping = false;
  for (const at of upwards(doc, from)) {
    const position = doc.style(at)?.position;
    if (position === 'fixed') return null;
    if (position === 'absolute') isEscaping = true;
    const parent = doc.parent(at);
    // What the page itself cuts off can be scrolled to.
    if (parent < 0 || doc.nodeName(parent) === 'BODY' || doc.nodeName(parent) === 'HTML') return null;
    const style = doc.style(parent);
    const own = doc.own(parent);
    if (style && own && (!isEscaping || isPositioned(style))) {
      const isFlat = NON_VISIBLE_OVERFLOW.has(style.overflowY) && own[3] < 1;
      if (isFlat || (NON_VISIBLE_OVERFLOW.has(style.overflowX) && own[2] < 1)) return parent;
    }
    if (isPositioned(style)) isEscaping = false;
  }
  return null;
}

const SCROLLS = new Set(['auto', 'scroll']);
const meet = (a: Readonly<Span>, b: Readonly<Span>) => a[0] < b[2] && a[2] > b[0] && a[1] < b[3] && a[3] > b[1];

/** What lies in a part of the page that scrolls that way can be brought to where that part is. */
function isOutside(doc: LayoutDocument, from: number): boolean {
  const outside = (span: Readonly<Span> | null) => ({
    isBefore: span !== null && (span[2] <= 0 || span[3] <= 0),
    isAside: span !== null && (span[2] <= 0 || span[0] >= doc.contentWidth),
    isBelow: span !== null && (span[3] <= 0 || span[1] >= doc.contentHeight),
  });
  let span = doc.union(from);
  let { isBefore, isAside, isBelow } = outside(span);
  let isPlaced = false;
  let isEscaping = false;
  for (const at of upwards(doc, from)) {
    if (!isAside && !isBelow) return false;
    const style = doc.style(at);
    const own = doc.own(at);
    const around: Span | null = own && [own[0], own[1], own[0] + own[2], own[1] + own[3]];
    // Long lists place their rows, too: within a box as long as all of them.
    if (at !== from && span && around && meet(span, around)) isPlaced = false;
    if (at !== from && style && around && (!isEscaping || isPositioned(style))) {
      isEscaping = false;
      const scrolls = (!isAside || SCROLLS.has(style.overflowX)) && (!isBelow || SCROLLS.has(style.overflowY));
      // What was put there on purpose, before the beginning, no scrolling brings back.
      if (scrolls && !(isBefore && isPlaced)) {
        span = around;
        ({ isBefore, isAside, isBelow } = outside(span));
      }
    }
    if (style?.position === 'fixed') break;
    if (style?.position === 'absolute') isEscaping = isPlaced = true;
  }
  return isAside || isBelow;
}

/** As long as the next one above is so, too. */
function highest(doc: LayoutDocument, from: number, isSo: (at: number) => boolean): number {
  let root = from;
  for (const at of upwards(doc, doc.parent(from))) {
    if (!isSo(at)) break;
    root = at;
  }
  return root;
}

function hiddenRegion(doc: LayoutDocument, isPage: boolean, at: number): HiddenRegion | null {
  if (EXEMPT_NODE_NAMES.has(doc.nodeName(at))) return null;
  const visibility = doc.style(at)?.visibility;
  if (visibility === 'hidden' || visibility === 'collapse') return { kind: 'not_rendered', root: at };
  if (!doc.union(at)) return { kind: 'not_rendered', root: highest(doc, at, one => !doc.union(one)) };
  const container = collapsedContainer(doc, at);
  if (container !== null) return { kind: 'collapsed', root: container };
  if (!isPage || doc.contentWidth <= 0 || doc.contentHeight <= 0 || !isOutside(doc, at)) return null;
  return { kind: 'offscreen', root: highest(doc, at, one => isOutside(doc, one)) };
}

/** By its label, else by its first words. */
export function overlayName(
  doc: Pick<LayoutDocument, 'size' | 'attribute' | 'textValue' | 'union'>,
  root: number,
  isInside: (at: number) => boolean,
): string {
  for (const name of ['aria-label', 'title']) {
    const said = doc.attribute(root, name)?.trim();
    if (said) return said.slice(0, OVERLAY_NAME);
  }
  const words: string[] = [];
  let length = 0;
  for (let at = root + 1; at < doc.size && at <= root + NAMED_WITHIN && length < OVERLAY_NAME && isInside(at); at++) {
    const said = doc.union(at) ? doc.textValue(at).replace(/\s+/g, ' ').trim() : '';
    if (said === '') continue;
    words.push(said);
    length += said.length + 1;
  }
  if (words.length > 0) return words.join(' ').slice(0, OVERLAY_NAME);
  const id = doc.attribute(root, 'id');
  return id ? `#${id}`.slice(0, OVERLAY_NAME) : '';
}

const isDialogLike = (doc: LayoutDocument, at: number) =>
  doc.style(at)?.position === 'fixed' ||
  doc.nodeName(at) === 'DIALOG' ||
  ['dialog', 'alertdialog'].includes(doc.attribute(at, 'role') ?? '') ||
  doc.attribute(at, 'aria-modal') === 'true';

export function readDomSnapshot({ documents, strings }: DomSnapshotAnswer): DomLayout {
  const docs = documents.map(one => readDocument(one, strings));
  const places = new Map<number, Location>();
  for (const [doc, { nodes }] of documents.entries()) {
    for (const [index, id] of (nodes.backendNodeId ?? []).entries()) places.set(id, { doc, index });
    const frames = nodes.contentDocumentIndex;
    for (const [at, index] of (frames?.index ?? []).entries()) {
      const inner = docs[frames?.value[at] ?? -1];
      if (inner) inner.owner = { doc, index };
    }
  }
  const locate = (id: number) => places.get(id) ?? null;
  const holds = (doc: LayoutDocument, ancestor: number, node: number) => {
    for (const at of upwards(doc, node)) if (at === ancestor) return true;
    return false;
  };
  /** Its own place, then that of each frame around it. */
  function framesAround(at: Location | null) {
    const found: Location[] = [];
    for (let one = at; one && found.length <= MAX_FRAMES; one = docs[one.doc]!.owner) found.push(one);
    return found;
  }

  return {
    docs,
    locate,
    has: id => places.has(id),
    contains(ancestorId, nodeId) {
      const [outer, inner] = [locate(ancestorId), locate(nodeId)];
      return outer !== null && outer.doc === inner?.doc && holds(docs[outer.doc]!, outer.index, inner.index);
    },
    hiddenKind(id) {
      const at = locate(id);
      return at && hiddenRegion(docs[at.doc]!, at.doc === 0, at.index);
    },
    coveringOverlay(targetId, hitId) {
      const targets = framesAround(locate(targetId));
      const hit = framesAround(locate(hitId)).find(({ doc }) => targets.some(one => one.doc === doc));
      const target = targets.find(({ doc }) => doc === hit?.doc);
      if (!target || !hit) return null;
      const doc = docs[target.doc]!;
      if (holds(doc, target.index, hit.index) || holds(doc, hit.index, target.index)) return null;
      let overlay = -1;
      for (const at of upwards(doc, hit.index)) {
        if (holds(doc, at, target.index)) break;
        if (isDialogLike(doc, at)) overlay = at;
      }
      if (overlay < 0) return null;
      return {
        backendNodeId: doc.backendNodeId(overlay),
        name: overlayName(doc, overlay, at => holds(doc, overlay, at)),
      };
    },
  };
}
