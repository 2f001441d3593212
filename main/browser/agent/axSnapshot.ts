/** A page as an outline that the model reads, with a ref for everything that it can act on. */
import type { Protocol } from 'devtools-protocol';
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
const STATES = ['checked', 'pressed', 'selected', 'expanded', 'disabled', 'required', 'readonly', 'focused'] as const;
const MAX_NAME = 300;
const MAX_DEPTH = 64;

export interface AxSnapshotOptions {
  /** Null for what can be seen. */
  visibility?: ((backendNodeId: number) => HiddenFact | null) | undefined;
  /** Neither its value nor what it holds may be told. */
  isSecret?(node: AxNode): boolean;
  /** The trees of frames, by the element that holds each. */
  frames?: ReadonlyMap<number, readonly AxNode[]>;
  /** A native option is chosen through its list. */
  isOption?(backendNodeId: number): boolean;
}

const textOf = (value: Protocol.Accessibility.AXValue | undefined) => {
  const said = value?.value;
  return typeof said === 'string' || typeof said === 'number' ? String(said).replace(/\s+/g, ' ').trim() : '';
};
const quoted = (name: string) => JSON.stringify(cut(name, MAX_NAME));

export function renderAxSnapshot(nodes: readonly AxNode[], maxChars: number, options: AxSnapshotOptions = {}) {
  const { visibility, isSecret, frames, isOption } = options;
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

  function walk(tree: ReadonlyMap<string, AxNode>, node: AxNode, depth: number, around: string) {
    if (isCut) return;
    const role = textOf(node.role);
    const name = textOf(node.name);
    const id = node.backendDOMNodeId;
    const isText = role === 'StaticText';
    const isFocusable = node.properties?.some(one => one.name === 'focusable' && one.value.value === true) ?? false;
    const isRoot = role === 'RootWebArea';
    const isActionable = !isRoot && !isText && (ACTIONABLE.has(role) || isFocusable);
    const isSilent =
      node.ignored ||
      isRoot ||
      (SILENT.has(role) && !isActionable) ||
      (isText && (name === '' || around.includes(name))) ||
      (role === 'image' && name === '');
    let isClosed = false;
    if (!isSilent) {
      if (rendered >= SNAPSHOT_NODE_LIMIT) {
        isCut = true;
        return;
      }
      rendered++;
      const secret =
        (TEXT_FIELDS.has(role) || node.properties?.some(one => one.name === 'editable')) && isSecret?.(node);
      const hidden = id === undefined || isText ? null : (visibility?.(id) ?? null);
      let text = `${'  '.repeat(depth)}- ${isText ? 'text' : role}`;
      if (name !== '') text += ` ${quoted(name)}`;
      if (isActionable && !hidden && Number.isSafeInteger(id) && !isOption?.(id!)) {
        let ref = refOfNode.get(id!);
        if (!ref) {
          ref = `e${refs.size + 1}`;
          refOfNode.set(id!, ref);
          refs.set(ref, { backendNodeId: id!, name: cut(name, MAX_NAME) });
        }
        text += ` [ref=${ref}]`;
      }
      text += states(node);
      const value = textOf(node.value);
      if (secret) text += ' (only the user fills this in)';
      else if (value !== '' && value !== name) text += `: ${quoted(value)}`;
      if (/^iframe/i.test(role) && !(id !== undefined && frames?.has(id)))
        text += ' (of another site: not readable here)';
      lines.push({ text, hidden });
      isClosed = Boolean(secret) || WHOLE.has(role);
    }
    if (isClosed || depth > MAX_DEPTH) return;
    const inner = isSilent ? depth : depth + 1;
    // A field's text stands in it once more.
    const words = isSilent ? around : `${name}\n${textOf(node.value)}`.trim() || around;
    for (const child of node.childIds ?? []) {
      const next = tree.get(child);
      if (next) walk(tree, next, inner, words);
    }
    const frame = id === undefined ? undefined : frames?.get(id);
    if (frame) walkTree(frame, inner);
  }

  function walkTree(list: readonly AxNode[], depth: number) {
    const tree = new Map(list.map(node => [node.nodeId, node]));
    for (const node of list) if (node.parentId === undefined || !tree.has(node.parentId)) walk(tree, node, depth, '');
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
