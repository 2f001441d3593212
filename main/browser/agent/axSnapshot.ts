/** A page as an outline that the model reads, with a ref for everything that it can act on. */
import type { Protocol } from 'devtools-protocol';
import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { SnapshotRef } from './browserRuns.ts';
import { type AxNode, type HiddenFact, hiddenMarker } from './inAppBrowserVisibility.ts';

export const SNAPSHOT_NODE_LIMIT = 4_000;

const ACTIONABLE = new Set([
  ...['button', 'link', 'textbox', 'searchbox', 'combobox', 'listbox', 'checkbox', 'radio', 'switch', 'slider'],
  ...['spinbutton', 'tab', 'menuitem', 'menuitemcheckbox', 'menuitemradio', 'option', 'treeitem', 'gridcell'],
  ...['DisclosureTriangle', 'PopUpButton', 'ColorWell', 'Date', 'DateTime', 'InputTime'],
]);
const TEXT_FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'Date', 'DateTime', 'InputTime']);
/** They are filled in as a whole: what the engine builds them from is no field of the page. */
const WHOLE = new Set(['Date', 'DateTime', 'InputTime', 'ColorWell']);
/** They say nothing of their own: what they hold moves up. */
const SILENT = new Set([
  'none',
  'generic',
  'InlineTextBox',
  'LineBreak',
  'ListMarker',
  'paragraph',
  'LayoutTable',
  'LabelText',
]);
/** They take no name from what they hold. */
const ENTRIES = new Set(['none', 'generic', 'listitem', 'paragraph']);
const MAX_ENTRY = 100;
const STATES = ['checked', 'pressed', 'selected', 'expanded', 'disabled', 'required', 'readonly', 'focused'] as const;
const MAX_NAME = 300;
/** What the assistant could write anew in one go: it must not lose the end of a text that it has never seen. */
const MAX_VALUE = IN_APP_BROWSER_V1_LIMITS.typeTextChars;
const MAX_DEPTH = 64;

export interface AxSnapshotOptions {
  /** Null for what can be seen. */
  visibility?: ((backendNodeId: number) => HiddenFact | null) | undefined;
  /** Neither its value nor what it holds may be told. */
  isSecret?(node: AxNode): boolean;
  /** The trees of frames, by the element that holds each. */
  frames?: ReadonlyMap<number, readonly AxNode[]>;
  /** What stands in a field as long as it is empty. An empty label keeps the engine from telling it. */
  placeholderOf?(backendNodeId: number): string;
  /** A native option is chosen through its list. */
  isOption?(backendNodeId: number): boolean;
  /** Of what is no control by its role. */
  isPressable?(backendNodeId: number, holdsControls: () => boolean): boolean;
  /** Of a mere sign in a part that is pressed as a whole; empty for all else. */
  signOf?(backendNodeId: number, told: string): string;
}

const written = (value: Protocol.Accessibility.AXValue | undefined) => {
  const said = value?.value;
  return typeof said === 'string' || typeof said === 'number' ? String(said) : '';
};
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
const textOf = (value: Protocol.Accessibility.AXValue | undefined) => oneLine(written(value));
const shortened = (text: string, max: number) => (text.length > max ? `${cut(text, max - 1)}…` : text);
const quoted = (text: string, max = MAX_NAME) => JSON.stringify(shortened(text, max));
const isTrue = ({ properties = [] }: AxNode, property: string) =>
  properties.some(({ name, value }) => name === property && value.value === true);

/** One letter for a picture, or a price on a map: what the pointer shows over it tells more. */
const isShort = (name: string) => (name.match(/\p{L}/gu)?.length ?? 0) < 3;

const isField = (node: AxNode) =>
  TEXT_FIELDS.has(textOf(node.role)) || (node.properties?.some(({ name }) => name === 'editable') ?? false);
/** While a box is open, many pages take all that lies behind it away from those who hear them. */
const isBehind = ({ ignoredReasons = [] }: AxNode) => ignoredReasons.some(({ name }) => name === 'ariaHiddenSubtree');
/** Before the lines of a list. Numbers there tell something. */
const isBullet = ({ name }: AxNode) => /^[•◦▪]$/.test(textOf(name));

/** What an element is called, and what lies in it. */
interface Around {
  words: string;
  ref: SnapshotRef | null;
  isField: boolean;
  /** All of it can be pressed, and there are words in it. */
  isRow: boolean;
}

const OUTSIDE: Around = { words: '', ref: null, isField: false, isRow: false };

export function renderAxSnapshot(nodes: readonly AxNode[], maxChars: number, options: AxSnapshotOptions = {}) {
  const { visibility, isSecret, frames, placeholderOf, isOption, isPressable, signOf } = options;
  const refs = new Map<string, SnapshotRef>();
  const refOfNode = new Map<number, string>();
  /** A line whose marker names a control is complete once every ref is given. */
  const lines: { text: string; hidden: HiddenFact | null }[] = [];
  let rendered = 0;
  let isCut = false;

  function states({ properties = [] }: AxNode): string {
    const said: string[] = [];
    for (const name of STATES) {
      const value = properties.find(one => one.name === name)?.value.value;
      if (value === true || value === 'true') said.push(name);
      else if (value === 'mixed') said.push(`${name}=mixed`);
      else if (name === 'expanded' && value === false) said.push('collapsed');
    }
    const level = properties.find(one => one.name === 'level')?.value.value;
    if (typeof level === 'number') said.push(`level=${level}`);
    return said.map(one => ` [${one}]`).join('');
  }

  const isControl = (node: AxNode) => {
    const role = textOf(node.role);
    return role !== 'RootWebArea' && role !== 'StaticText' && (ACTIONABLE.has(role) || isTrue(node, 'focusable'));
  };
  type Tree = ReadonlyMap<string, AxNode>;
  const childrenOf = (tree: Tree, { childIds = [] }: AxNode) => childIds.flatMap(id => tree.get(id) ?? []);
  const holding = new Map<AxNode, boolean>();
  function holdsControls(tree: Tree, node: AxNode): boolean {
    let holds = holding.get(node);
    if (holds === undefined) {
      holds = childrenOf(tree, node).some(child => isControl(child) || holdsControls(tree, child));
      holding.set(node, holds);
    }
    return holds;
  }
  const holdsNamed = (tree: Tree, node: AxNode, name: string): boolean =>
    holdsControls(tree, node) &&
    childrenOf(tree, node).some(
      child => (isControl(child) && textOf(child.name) === name) || holdsNamed(tree, child, name),
    );
  const signed = ({ role, backendDOMNodeId: id, name }: AxNode) =>
    id === undefined || textOf(role) === 'StaticText' ? '' : oneLine(signOf?.(id, textOf(name)) ?? '');
  /** Without those of the controls in it. `isSigned`: with what its signs are called. */
  function wordsIn(tree: Tree, node: AxNode, isSigned = false, max = MAX_NAME): string {
    let words = '';
    for (const child of childrenOf(tree, node)) {
      if (words.length > max) break;
      if (isBullet(child) || (!isSigned && signed(child) !== '')) continue;
      const isText = textOf(child.role) === 'StaticText';
      const next = isControl(child)
        ? ''
        : isText
          ? textOf(child.name)
          : wordsIn(tree, child, isSigned, max - words.length);
      const isSaid = next !== '' || isText || isControl(child) || holdsControls(tree, child);
      words = `${words} ${isSaid ? next : textOf(child.name)}`.trim();
    }
    return words;
  }

  function walk(tree: Tree, node: AxNode, depth: number, around: Around) {
    if (isCut || isBullet(node)) return;
    const role = textOf(node.role);
    const id = node.backendDOMNodeId;
    const isText = role === 'StaticText';
    const isRoot = role === 'RootWebArea';
    const sign = around.isRow && !isControl(node) && !around.isField ? signed(node) : '';
    const isScripted =
      sign !== '' ||
      (!isText &&
        !isControl(node) &&
        !around.isField &&
        id !== undefined &&
        (isPressable?.(id, () => holdsControls(tree, node)) ?? false));
    // Many an entry of a list can only be focused, and has no name but what stands in it.
    const isEntry = !isScripted && ENTRIES.has(role) && isControl(node) && !isField(node) && !holdsControls(tree, node);
    const isWhole = isScripted || isEntry || (isControl(node) && /row$/i.test(role));
    const unsigned = isWhole && sign === '' ? wordsIn(tree, node) : '';
    // What says nothing without its signs is called after them.
    const isRow = /\p{L}/u.test(unsigned);
    const ownWords = !isScripted && !isEntry ? '' : isRow ? unsigned : wordsIn(tree, node, true);
    const hint = isScripted && isShort(ownWords) ? textOf(node.description) : '';
    // A row is called after all that is in it, its buttons too.
    const told = isScripted && /row$/i.test(role) ? '' : textOf(node.name);
    const said = told || (isField(node) && id !== undefined ? oneLine(placeholderOf?.(id) ?? '') : '');
    const name = sign || said || (isEntry && ownWords.length > MAX_ENTRY ? '' : `${ownWords} ${hint}`.trim());
    // One of several boxes around the same words is enough.
    const isPressed =
      isScripted &&
      (name === ''
        ? !around.ref && !holdsControls(tree, node) && !isBehind(node)
        : name !== around.ref?.name && !holdsNamed(tree, node, name));
    const isActionable = isControl(node) || isPressed;
    const isSilent =
      (node.ignored && !isPressed) ||
      isRoot ||
      (SILENT.has(role) && !isActionable) ||
      (isText && (name === '' || around.words.includes(name))) ||
      (role === 'image' && name === '');
    // What a number field says of itself may be older than what is written in it.
    const typed = role === 'spinbutton' ? wordsIn(tree, node) : '';
    const isHinted = isControl(node) && !isField(node) && name !== '' && isShort(name);
    const hinted = isHinted ? textOf(node.description) : '';
    const value = typed || (isField(node) ? written(node.value) : textOf(node.value) || hinted);
    let isClosed = false;
    let held = around.ref;
    if (!isSilent) {
      if (rendered >= SNAPSHOT_NODE_LIMIT) {
        isCut = true;
        return;
      }
      rendered++;
      const secret = isField(node) && isSecret?.(node);
      // Editors draw what is written, and take it through a field that nobody sees.
      const isWritten = TEXT_FIELDS.has(role) && isTrue(node, 'focused');
      const hidden = id === undefined || isText || isWritten ? null : (visibility?.(id) ?? null);
      // Many editors don't say what they are.
      const isEditor = ENTRIES.has(role) && isControl(node) && isField(node);
      const shownRole = isText ? 'text' : isEditor ? 'textbox' : role === 'none' ? 'generic' : role;
      let text = `${'  '.repeat(depth)}- ${shownRole}`;
      if (name !== '') text += ` ${quoted(name)}`;
      if (isActionable && !hidden && Number.isSafeInteger(id) && !isOption?.(id!)) {
        let ref = refOfNode.get(id!);
        if (!ref) {
          ref = `e${refs.size + 1}`;
          refOfNode.set(id!, ref);
          held = { backendNodeId: id!, name: cut(name, MAX_NAME) };
          refs.set(ref, held);
          if (isPressed && around.ref) (around.ref.holds ??= []).push(id!);
        }
        text += ` [ref=${ref}]${isPressed ? ' [clickable]' : ''}`;
      }
      text += states(node);
      if (secret) text += ' (only the user fills this in)';
      else if (value !== '' && value !== name) text += `: ${quoted(value, MAX_VALUE)}`;
      if (/^iframe/i.test(role) && !(id !== undefined && frames?.has(id)))
        text += ' (of another site: not readable here)';
      lines.push({ text, hidden });
      isClosed = Boolean(secret) || WHOLE.has(role);
    }
    if (isClosed || depth > MAX_DEPTH) return;
    const inner = isSilent ? depth : depth + 1;
    // A field's text stands in it once more.
    const words = isSilent ? around.words : `${name}\n${oneLine(value)}`.trim() || around.words;
    const next = {
      words,
      ref: held,
      isField: around.isField || isField(node),
      isRow: isActionable ? isRow : around.isRow,
    };
    for (const child of childrenOf(tree, node)) walk(tree, child, inner, next);
    const frame = id === undefined ? undefined : frames?.get(id);
    if (frame) walkTree(frame, inner);
  }

  function walkTree(list: readonly AxNode[], depth: number) {
    const tree = new Map(list.map(node => [node.nodeId, node]));
    for (const node of list)
      if (node.parentId === undefined || !tree.has(node.parentId)) walk(tree, node, depth, OUTSIDE);
  }
  walkTree(nodes, 0);

  const refOf = (id: number) => refOfNode.get(id) ?? null;
  const all: string[] = [];
  let length = 0;
  const rest = '… (the page goes on: use browser.read for its text)';
  for (const { text, hidden } of lines) {
    const line = hidden ? `${text} (${hiddenMarker(hidden, refOf)})` : text;
    if (length + line.length + 1 + rest.length > maxChars) {
      isCut = true;
      break;
    }
    all.push(line);
    length += line.length + 1;
  }
  if (isCut) all.push(rest);
  return { text: cut(all.join('\n'), maxChars), refs };
}
