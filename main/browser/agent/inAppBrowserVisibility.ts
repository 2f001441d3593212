/** Why an element cannot be seen or pressed, in words by which the model goes on: expand, dismiss or read. */
import type { Protocol } from 'devtools-protocol';
import type { DomLayout, HiddenRegion, LayoutDocument, Overlay } from './domLayout.ts';

export type AxNode = Protocol.Accessibility.AXNode;

export interface CollapsedControl {
  backendNodeId: number;
  role: string;
  name: string;
  /** What it says that it opens. */
  controls: number[];
}
export interface HiddenFact {
  kind: HiddenRegion['kind'];
  /** What opens the section that holds the element. */
  control: Pick<CollapsedControl, 'backendNodeId' | 'role' | 'name'> | null;
}
/** The ref by which the model knows an element. */
export type RefOf = (backendNodeId: number) => string | null;

const MAX_CONTROLS = 400;
const CONTROL_NAME = 80;
const MAX_GAP = 400;
const LEVELS = 3;
const OPTION_NAME = 30;

export const DISMISS_WORDS =
  /^(?:[×✕✖x]$|ok\b)|关闭|取消|拒绝|同意|接受|知道了|以后再说|跳过|\b(?:close|dismiss|cancel|accept|agree|allow|reject|decline|deny|got it|no,? thanks|not now|later|skip|continue)\b/i;

const INTERACTIVE_NODE_NAMES = new Set([
  'A',
  'BUTTON',
  'INPUT',
  'SELECT',
  'TEXTAREA',
  'SUMMARY',
  'H1',
  'H2',
  'H3',
  'H4',
  'H5',
  'H6',
]);
const INTERACTIVE_ROLES = new Set([
  ...['button', 'link', 'tab', 'menuitem', 'checkbox', 'radio', 'switch', 'textbox', 'combobox', 'option', 'heading'],
]);

const textOf = (value: Protocol.Accessibility.AXValue | undefined) =>
  typeof value?.value === 'string' ? value.value : '';

export function collapsedControlsOf(axNodes: readonly AxNode[]): CollapsedControl[] {
  const controls: CollapsedControl[] = [];
  for (const { ignored, backendDOMNodeId, properties, role, name } of axNodes) {
    if (ignored || !Number.isSafeInteger(backendDOMNodeId) || !properties) continue;
    if (!properties.some(one => one.name === 'expanded' && one.value.value === false)) continue;
    const targets = properties.find(one => one.name === 'controls')?.value.relatedNodes ?? [];
    controls.push({
      backendNodeId: backendDOMNodeId!,
      role: textOf(role),
      name: textOf(name).slice(0, CONTROL_NAME),
      controls: targets.map(one => one.backendDOMNodeId).filter(id => Number.isSafeInteger(id)),
    });
    if (controls.length === MAX_CONTROLS) break;
  }
  return controls;
}

const isWithin = (doc: LayoutDocument, ancestor: number, node: number) => {
  for (let at = node; at >= ancestor; at = doc.parent(at)) if (at === ancestor) return true;
  return false;
};

/** False when something else to press stands between them: then the control is another section's. */
export function nothingInteractiveBetween(doc: LayoutDocument, control: number, region: number): boolean {
  if (region - control > MAX_GAP) return false;
  for (let at = control + 1; at < region; at++) {
    if (!doc.union(at) || isWithin(doc, control, at)) continue;
    const role = doc.attribute(at, 'role');
    if (INTERACTIVE_NODE_NAMES.has(doc.nodeName(at)) || (role !== null && INTERACTIVE_ROLES.has(role))) return false;
  }
  return true;
}

/** Null for what can be seen, and where nothing is known. */
export function snapshotVisibility(
  axNodes: readonly AxNode[],
  layout: DomLayout,
): (backendNodeId: number) => HiddenFact | null {
  interface Placed {
    control: CollapsedControl;
    doc: number;
    index: number;
    targets: { doc: number; index: number }[];
  }
  let controls: Placed[] | null = null;
  const placed = () =>
    (controls ??= collapsedControlsOf(axNodes).flatMap(control => {
      const at = layout.locate(control.backendNodeId);
      const targets = control.controls.flatMap(id => layout.locate(id) ?? []);
      return at ? [{ ...at, control, targets }] : [];
    }));
  const facts = new Map<number, HiddenFact | null>();
  const structural = new Map<string, Placed | null>();

  function standingBefore(docAt: number, root: number): Placed | null {
    const doc = layout.docs[docAt]!;
    let level = root;
    for (let step = 0; step < LEVELS && level >= 0; step++, level = doc.parent(level)) {
      const parent = doc.parent(level);
      if (parent < 0) return null;
      let best: Placed | null = null;
      for (const one of placed()) {
        if (one.doc !== docAt || one.targets.length > 0 || one.index >= level || one.index <= (best?.index ?? -1))
          continue;
        if (!isWithin(doc, parent, one.index)) continue;
        if (doc.nodeName(one.index) === 'SUMMARY' && !isWithin(doc, doc.parent(one.index), root)) continue;
        best = one;
      }
      if (best && nothingInteractiveBetween(doc, best.index, level)) return best;
    }
    return null;
  }

  function controlOf(backendNodeId: number, { root }: HiddenRegion): Placed | null {
    const at = layout.locate(backendNodeId)!;
    const doc = layout.docs[at.doc]!;
    const named = placed().find(({ targets }) =>
      targets.some(target => target.doc === at.doc && isWithin(doc, target.index, at.index)),
    );
    if (named) return named;
    // A menu's hundred links lie in one region: they share one search.
    const key = `${at.doc}:${root}`;
    let found = structural.get(key);
    if (found === undefined) structural.set(key, (found = standingBefore(at.doc, root)));
    return found;
  }

  return id => {
    const known = facts.get(id);
    if (known !== undefined) return known;
    const region = layout.hiddenKind(id);
    const control = region && controlOf(id, region)?.control;
    const fact: HiddenFact | null = region && {
      kind: control ? 'collapsed' : region.kind,
      control: control ? { backendNodeId: control.backendNodeId, role: control.role, name: control.name } : null,
    };
    facts.set(id, fact);
    return fact;
  };
}

const quoted = (name: string) => `"${name.replace(/"/g, "'")}"`;

function controlWords({ role, name, backendNodeId }: NonNullable<HiddenFact['control']>, refOf: RefOf): string {
  const ref = refOf(backendNodeId);
  return [role || 'control', name && quoted(name), ref && `ref=${ref}`].filter(Boolean).join(' ');
}

const MARKERS = {
  collapsed: 'hidden: in a collapsed section',
  offscreen: 'hidden: off-screen',
  not_rendered: 'hidden: not rendered',
};

/** Beside the element in a snapshot. */
export const hiddenMarker = ({ kind, control }: HiddenFact, refOf: RefOf): string =>
  control ? `hidden: collapsed under ${controlWords(control, refOf)}` : MARKERS[kind];

const MESSAGES = {
  collapsed:
    'Not visible: inside a collapsed or closed section. Expand the section that holds it (its header / "more" button), then take a new browser.snapshot; or use browser.read for the text.',
  offscreen:
    'Not visible: positioned off-screen even after scrolling into view (e.g. a closed side menu). Open the menu or panel that shows it, then take a new browser.snapshot; or use browser.read.',
  not_rendered:
    'Not visible: the element is not rendered (no size on the page). Open the menu or section that shows it, then take a new browser.snapshot; or use browser.read for the text.',
};

export function hiddenMessage(fact: HiddenFact | null, refOf: RefOf): string {
  if (!fact) {
    return 'Not visible: the element has no size on the page. Expand its section, scroll, or use browser.read; then take a new browser.snapshot.';
  }
  if (!fact.control) return MESSAGES[fact.kind];
  return `Not visible: collapsed under ${controlWords(fact.control, refOf)}. Click that control first to expand it, then take a new browser.snapshot; or use browser.read for the text.`;
}

export function coveredMessage(
  { name }: Pick<Overlay, 'name'>,
  dismiss: readonly { ref: string; name: string }[],
): string {
  const options = dismiss.slice(0, 2).map(one => `${quoted(one.name.slice(0, OPTION_NAME))} [ref=${one.ref}]`);
  const named = name && ` ${quoted(name)}`;
  const offered = options.length > 0 ? ` (${options.join(' or ')})` : '';
  return `Not clickable: covered by overlay${named} on top of the page. Dismiss it first${offered} or press Escape, then retry.`;
}

interface LyingThere {
  name: string;
  ref: string | null;
}
const lyingWords = ({ name, ref }: LyingThere) =>
  [name && quoted(name), ref && `[ref=${ref}]`].filter(Boolean).join(' ');

/** A press anywhere on the element would be one on something in it. */
export function filledMessage(over: LyingThere): string {
  const words = lyingWords(over);
  return `Not clickable by itself: other controls fill it${words && `, such as ${words}`}. Click the one you mean.`;
}
/** Neither by a dialog nor by a layer that could be dismissed. */
export function hiddenBehind(over: LyingThere): string {
  const words = lyingWords(over);
  if (!words) return 'Not clickable: the page takes no press on it.';
  return `Not clickable: ${words} lies over it. Click that if it is what you mean, or scroll.`;
}
