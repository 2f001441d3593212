/** Draws formulas as MathML. Loaded with the first of them, and its font too. */

import { createElement, type ReactNode } from 'react';
import temml from 'temml';
import { withoutSigns } from './formulas.ts';
import './Formula.css';

/** What stands for each of their parts. Whatever else a formula asks for (links, pictures, names) is not drawn. */
interface MathNode {
  type?: string;
  text?: string;
  attributes?: Readonly<Record<string, string>>;
  classes?: readonly string[];
  style?: Readonly<Record<string, string>>;
  children?: readonly MathNode[];
}

const ELEMENT =
  /^(?:math|mrow|mi|mn|mo|mtext|mspace|mfrac|msqrt|mroot|mpadded|mphantom|mstyle|m(?:sub|sup|subsup|under|over|underover|multiscripts|prescripts)|none|menclose|mtable|mtr|mtd)$/;
const ATTRIBUTE =
  /^(?:accent|columnalign|depth|display|displaystyle|fence|form|height|largeop|linethickness|[lr]space|mathvariant|maxsize|minsize|movablelimits|rowspacing|scriptlevel|separator|stretchy|symmetric|voffset|width)$/;
/** No colours: in one of the themes nobody could read them. */
const STYLE = /^(?:border.*|padding.*|fontWeight|textAlign|width|mathDepth)$/;
const CLASS = /^(?:(?:tml|chr)-.+|(?:up|down)strike|sout)$/;

/** More would take the page as long as all the rest of an answer, and nobody could read it. */
const MOST_PARTS = 3_000;
const MOST_NESTED = 40;
const OPTIONS = { throwOnError: true, trust: false, maxExpand: 500, maxSize: [20, 20] as [number, number] };

class NotDrawn extends Error {}

const RAISED = /^m(?:sub|sup|subsup|under|over|underover)$/;
/** `\sin`: the package leaves room before it only behind single letters. */
const isFunction = ({ type, children }: MathNode) =>
  type === 'mrow' && children?.[0]?.type === 'mi' && children[1]?.children?.[0]?.text === '\u2061';
/** `f'`: in this font the sign is raised already. */
const isPrimed = ({ type, children }: MathNode) =>
  type === 'msup' && [children?.[1], children?.[1]?.children?.[0]].some(one => one?.classes?.includes('tml-prime'));
const room = (space: string) => ({ lspace: space, rspace: space });
/** The font leaves none around a dot, and between small letters too much: `i=1` below a sum. */
function roomAround({ type, children, attributes = {} }: MathNode, isSmall: boolean) {
  if (type !== 'mo' || Object.keys(attributes).length > 0) return {};
  return isSmall ? room('0.05em') : children?.[0]?.text === '⋅' ? room('0.22em') : {};
}

interface Place {
  depth: number;
  /** Among the letters that are raised or lowered. */
  isSmall: boolean;
  left: { parts: number };
}

function drawn(node: MathNode, { depth, isSmall, left }: Place, key: number): ReactNode {
  if (--left.parts < 0 || depth > MOST_NESTED) throw new NotDrawn();
  if (node.text !== undefined) return node.text;
  const type = isPrimed(node) ? 'mrow' : node.type;
  const isRaised = RAISED.test(type ?? '');
  const inner = (node.children ?? []).map((child, at) =>
    drawn(child, { depth: depth + 1, isSmall: isSmall || (isRaised && at > 0), left }, at),
  );
  if (!type) return inner;
  if (!ELEMENT.test(type)) throw new NotDrawn();
  const classes = node.classes?.filter(name => CLASS.test(name)).join(' ');
  const attributes = Object.entries(node.attributes ?? {}).filter(([name]) => ATTRIBUTE.test(name));
  const style = Object.entries(node.style ?? {})
    .map(([name, value]) => [name.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase()), value])
    .filter(([name]) => STYLE.test(name!));
  return createElement(
    type,
    {
      key,
      ...roomAround(node, isSmall),
      ...Object.fromEntries(attributes),
      className: isFunction(node) ? 'Formula-function' : classes || undefined,
      style: style.length > 0 ? Object.fromEntries(style) : undefined,
    },
    ...inner,
  );
}

/** Barely larger than others, and beside raised letters they sink. */
const BIG = /\\big[lmr]?(?=\s*(?:[()[\]|]|\\[{}]))/g;
/** Lines are numbered only where the formula itself says how. */
const NUMBERED = /\\(begin|end)\{(align|alignat|equation|gather|multline)\}/g;
/** One in a sentence that is longer may go on in the next line, behind a sign such as `=`. */
const LONG = 30;

export const font = () => document.fonts.load('16px Formulas');

/** Null for what can't be drawn, or is no formula after all. */
export function drawFormula(written: string, isLine: boolean): ReactNode {
  const tex = withoutSigns(written).replace(NUMBERED, '\\$1{$2*}').replace(BIG, '');
  const wrap = !isLine && tex.length > LONG ? 'tex' : 'none';
  try {
    const math: MathNode = temml.__renderToMathMLTree(tex, { ...OPTIONS, displayMode: isLine, wrap });
    const [rows] = math.children ?? [];
    const parts = wrap === 'tex' && rows && !rows.type ? (rows.children ?? []) : [math];
    const place = { depth: 0, isSmall: false, left: { parts: MOST_PARTS } };
    return parts.flatMap((part, at) => [
      at > 0 && createElement('wbr', { key: -at }),
      drawn(part === math ? math : { type: 'math', children: [part] }, place, at),
    ]);
  } catch {
    return null;
  }
}

/** What is copied takes formulas along as they were written: in a letter or a program nobody could read the drawing. */
function copyWritten() {
  const chosen = getSelection();
  const range = chosen?.rangeCount ? chosen.getRangeAt(0) : null;
  const formulaOf = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest('.Formula');
  const [first, last] = range ? [formulaOf(range.startContainer), formulaOf(range.endContainer)] : [];
  if (first) range?.setStartBefore(first);
  if (last) range?.setEndAfter(last);
  const { dataset } = document.documentElement;
  dataset['copies'] = '';
  // Before anything of it is seen.
  requestAnimationFrame(() => delete dataset['copies']);
}
if (typeof document !== 'undefined') document.addEventListener('copy', copyWritten);
