/** A Markdown text in blocks. While it grows only its end is read again, and every other block stays the same object. */
import { withFewMarks } from '../../shared/shownText.ts';
import { hideVerbatim } from './formulas.ts';
import { type Links, lexHidden, lexMarkdown, type Token, type Tokens } from './lexer.ts';
import { calmedMarkdown } from './unfinished.ts';

export interface MarkdownBlocks {
  readonly text: string;
  /** More of the text may come. */
  readonly isGrowing: boolean;
  readonly blocks: readonly Token[];
  /** The blocks up to here cannot change by what follows, nor can the text that they take. */
  readonly settledBlocks: number;
  readonly settledText: number;
  readonly links: Links;
}

const EMPTY: MarkdownBlocks = {
  text: '',
  isGrowing: true,
  blocks: [],
  settledBlocks: 0,
  settledText: 0,
  links: {},
};

const isContent = ({ type }: Token) => type !== 'space';

/** How many tokens are final, whatever is added to the text. */
function settledTokens(tokens: readonly Token[]): number {
  const lastBefore = (end: number) => {
    let at = end - 1;
    while (at >= 0 && !isContent(tokens[at]!)) at--;
    return at;
  };
  let at = lastBefore(tokens.length);
  while (at >= 0) {
    // A block ends surely only where an empty line follows it.
    while (at > 0 && isContent(tokens[at - 1]!)) at--;
    // `2` may become the second item of the list before it.
    const before = lastBefore(at);
    if (tokens[before]?.type !== 'list') return at;
    at = before;
  }
  return 0;
}

const lengthOf = (tokens: readonly Token[]) => tokens.reduce((sum, { raw }) => sum + raw.length, 0);

function linksIn(tokens: readonly Token[], known: Links): Links {
  const named = (tokens as Tokens.Def[]).filter(({ type, tag }) => type === 'def' && !Object.hasOwn(known, tag));
  if (named.length === 0) return known;
  return { ...Object.fromEntries(named.map(({ tag, href, title }) => [tag, { href, title }]).reverse()), ...known };
}

/** Blocks that name an address which only a later line gives are read again. */
function withLinks(blocks: readonly Token[], links: Links, known: Links): readonly Token[] {
  const added = new Set(Object.keys(links).filter(tag => !Object.hasOwn(known, tag)));
  if (added.size === 0) return blocks;
  const names = ({ type, raw }: Token) =>
    type !== 'def' &&
    raw.matchAll(/\[([^[\]]{1,999})\]/g).some(([, words = '']) => added.has(words.toLowerCase().replace(/\s+/g, ' ')));
  return blocks.flatMap(block => (names(block) ? lexMarkdown(block.raw, links).filter(isContent) : [block]));
}

/** The same objects for the blocks that are as they were. */
const sharing = (blocks: readonly Token[], before: readonly Token[]): Token[] =>
  blocks.map((block, at) => {
    const held = before[at];
    return held && held.raw === block.raw && held.type === block.type ? held : block;
  });

/** Reads on from an earlier state of the text, or anew when it is another one. */
export function readMarkdown(source: string, isGrowing = false, held: MarkdownBlocks = EMPTY): MarkdownBlocks {
  const text = withFewMarks(source.includes('\r') ? source.replace(/\r\n?/g, '\n') : source);
  if (text === held.text && isGrowing === held.isGrowing) return held;
  const goesOn = text.startsWith(held.text.slice(0, held.settledText));
  const { blocks, settledBlocks, settledText, links: known } = goesOn ? held : EMPTY;

  const rest = hideVerbatim(text.slice(settledText), isGrowing);
  const tokens = lexHidden(rest, known);
  const settled = settledTokens(tokens);
  const more = tokens.slice(0, settled);
  const links = linksIn(more, known);
  const settledLength = lengthOf(more);

  const final = [...withLinks(blocks.slice(0, settledBlocks), links, known), ...more.filter(isContent)];
  const last = rest.slice(settledLength);
  const growing = isGrowing ? calmedMarkdown(last) : last;
  const end = growing === last && links === known ? tokens.slice(settled) : lexHidden(growing, links);
  const all = [...final, ...end.filter(isContent)];
  const ofEnd = isGrowing ? links : linksIn(end, links);
  const isSameLinks = ofEnd === known;
  return {
    text,
    isGrowing,
    blocks: isSameLinks ? sharing(all, blocks) : withLinks(all, ofEnd, links),
    settledBlocks: final.length,
    settledText: settledText + settledLength,
    links,
  };
}
