/** A message's Markdown as elements of the page. Nothing in it can load, run or look like a part of the application. */
import { Fragment, type ReactNode, useEffect, useRef } from 'react';
import { ImageIcon } from '../design/icons.tsx';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { type MarkdownBlocks, readMarkdown } from './blocks.ts';
import { CodeBlock } from './CodeBlock.tsx';
import { followDirections, way, wayWithin } from './direction.ts';
import { withoutReferences } from './entities.ts';
import { expectFormulas, Formula } from './Formula.tsx';
import { Groups } from './Groups.tsx';
import { Link } from './Link.tsx';
import { numbersOf, type Token, type Tokens } from './lexer.ts';
import './Markdown.css';
import { useInTime } from './useInTime.ts';
import { writtenPictures } from './writtenPictures.ts';

export interface MarkdownProps {
  text: string;
  /** More of it may come, or it was cut off: what is open at its end is shown as if it were closed. */
  isGrowing?: boolean;
  /** What else stands in the text, in its order. */
  between?: readonly BetweenNode[];
}

export interface BetweenNode {
  key: string;
  /** After so many blocks of the text: 0 stands above it, and what lies beyond its end stands there. */
  after: number;
  node: ReactNode;
}

export function Markdown({ text, isGrowing = false, between = [] }: MarkdownProps) {
  const held = useRef<MarkdownBlocks | undefined>(undefined);
  useEffect(() => expectFormulas(text), [text]);
  held.current = readMarkdown(useInTime(text, isGrowing), isGrowing, held.current);
  const { blocks } = held.current;
  followDirections(blocks);
  const parts: ReactNode[] = [];
  let from = 0;
  for (const { key, after, node } of between) {
    const to = Math.max(from, Math.min(after, blocks.length));
    if (to > from) parts.push(<Groups key={`from ${from}`} items={blocks.slice(from, to)} render={block} />);
    parts.push(<Fragment key={key}>{node}</Fragment>);
    from = to;
  }
  parts.push(<Groups key={`from ${from}`} items={from > 0 ? blocks.slice(from) : blocks} render={block} />);
  return <div className="Markdown">{parts}</div>;
}

const MOST_COLUMNS = 60;

const blocks = (tokens: readonly Token[] | undefined) => tokens?.map(block);
const inlines = (tokens: readonly Token[] | undefined) => tokens?.map(inline);

function block(token: Token, at: number): ReactNode {
  switch (token.type) {
    case 'heading':
      return <Heading key={at} heading={token as Tokens.Heading} />;
    case 'paragraph':
      return (
        <p key={at} {...way(token)}>
          {inlines(token.tokens)}
        </p>
      );
    case 'list':
      return <List key={at} list={token as Tokens.List} />;
    case 'blockquote':
      return (
        <blockquote key={at} {...way(token)}>
          {blocks(token.tokens)}
        </blockquote>
      );
    case 'code': {
      const { text, lang = '' } = token as Tokens.Code;
      return <CodeBlock key={at} code={text} language={lang.split(/[\s,{:]/, 1)[0]!} />;
    }
    case 'table': {
      const table = token as Tokens.Table;
      // Laying out one that nobody can read takes minutes.
      if (table.header.length > MOST_COLUMNS) return <CodeBlock key={at} code={table.raw} language="" />;
      return <Table key={at} table={table} />;
    }
    case 'hr':
      return <hr key={at} />;
    case 'html':
      return <Html key={at} {...(token as Tokens.HTML)} />;
    case 'space':
    case 'def':
      return null;
    default:
      return inline(token, at);
  }
}

function Heading({ heading }: { heading: Tokens.Heading }) {
  const { depth, tokens } = heading;
  // The page has the first level, and the message the second one; answers mostly begin with theirs.
  const Level = `h${Math.min(depth + 1 + (depth === 1 ? 1 : 0), 6)}` as 'h3';
  return (
    <Level className="Markdown-heading" data-depth={depth} {...way(heading)}>
      {inlines(tokens)}
    </Level>
  );
}

function List({ list }: { list: Tokens.List }) {
  const numbers = list.ordered ? numbersOf(list) : [];
  const rows = list.items.map(itemOf(list, numbers));
  const shared = { ...way(list), 'data-loose': list.loose ? '' : undefined };
  if (!list.ordered) return <ul {...shared}>{rows}</ul>;
  return (
    <ol start={numbers[0]} {...shared}>
      {rows}
    </ol>
  );
}
const itemOf = (list: Tokens.List, numbers: readonly number[]) => (item: Tokens.ListItem, at: number) => (
  <li
    key={at}
    className={item.task ? 'Markdown-task' : undefined}
    value={at > 0 && numbers[at] !== numbers[at - 1]! + 1 ? numbers[at] : undefined}
    {...wayWithin(list, item)}
  >
    {blocks(item.tokens)}
  </li>
);

function Table({ table }: { table: Tokens.Table }) {
  const cell = cellOf(table);
  const row = (cells: Tokens.TableCell[], at: number) => <tr key={at}>{cells.map(cell)}</tr>;
  return (
    <div className="Markdown-table" {...way(table)}>
      <table>
        <thead>
          <tr>{table.header.map(cell)}</tr>
        </thead>
        <tbody>{table.rows.map(row)}</tbody>
      </table>
    </div>
  );
}
const cellOf = (table: Tokens.Table) => (cell: Tokens.TableCell, at: number) => {
  const shared = { 'data-align': cell.align, ...wayWithin(table, cell) };
  const words = inlines(cell.tokens);
  return cell.header ? (
    <th key={at} scope="col" {...shared}>
      {words}
    </th>
  ) : (
    <td key={at} {...shared}>
      {words}
    </td>
  );
};

/** Tags are shown as they were written, and comments not at all. */
function Html({ text }: Pick<Tokens.HTML, 'text'>) {
  const shown = text.replace(/<!--[\s\S]*?(?:-->|$)/g, '').trim();
  return shown && <p className="Markdown-html">{shown}</p>;
}

/** What ends a sentence or a bracket: it stays beside its formula. */
const ENDING = /^[\p{Pe}\p{Pf}.,;:!?%。，、；：！？]+/u;
const endingAfter = (formula: Token | undefined, next: Token | undefined): string =>
  formula?.type === 'formula' && !formula['isLine'] && next?.type === 'text' ? (ENDING.exec(next.raw)?.[0] ?? '') : '';

function inline(token: Token, at: number, all: readonly Token[] = []): ReactNode {
  switch (token.type) {
    case 'strong':
      return <strong key={at}>{inlines(token.tokens)}</strong>;
    case 'em':
      return <em key={at}>{inlines(token.tokens)}</em>;
    case 'del':
      return <del key={at}>{inlines(token.tokens)}</del>;
    case 'sub':
    case 'sup':
    case 'kbd':
    case 'u':
    case 'mark': {
      const Tag = token.type;
      return <Tag key={at}>{inlines(token.tokens)}</Tag>;
    }
    case 'note':
      return <sup key={at}>{(token as Tokens.Text).text}</sup>;
    case 'formula': {
      const formula = <Formula key={at} written={(token as Tokens.Text).text} isLine={token['isLine']} />;
      if (token['isLine']) return formula;
      return (
        <span key={at} className="Formula-place">
          {formula}
          {endingAfter(token, all[at + 1])}
        </span>
      );
    }
    case 'codespan':
      return <code key={at}>{(token as Tokens.Codespan).text}</code>;
    case 'br':
      return <br key={at} />;
    case 'link': {
      const { href, tokens } = token as Tokens.Link;
      return (
        <Link key={at} href={href}>
          {inlines(tokens)}
        </Link>
      );
    }
    case 'image':
      return <Picture key={at} {...(token as Tokens.Image)} />;
    case 'checkbox':
      return <TaskMark key={at} checked={(token as Tokens.Checkbox).checked} />;
    case 'html':
      return /^<br\s*\/?>$/i.test(token.raw) ? <br key={at} /> : token.raw.startsWith('<!--') ? null : token.raw;
    case 'escape':
      return (token as Tokens.Escape).text;
    default:
      return token.type === 'text' && token.tokens ? (
        <Fragment key={at}>{inlines(token.tokens)}</Fragment>
      ) : (
        withoutReferences(((token as Tokens.Text).text ?? token.raw).slice(endingAfter(all[at - 1], token).length))
      );
  }
}

function TaskMark({ checked }: Pick<Tokens.Checkbox, 'checked'>) {
  const { task } = useWords(commonWords);
  return <input type="checkbox" checked={checked} disabled aria-label={task} />;
}

/** Pictures from the network are never loaded: the address would learn who reads the message, and when. */
function Picture({ href, text }: Tokens.Image) {
  // Of one that is written into the message, the address is the whole picture.
  const isWritten = /^data:/i.test(href);
  const name = text || (isWritten ? href.slice(0, /[;,]|$/.exec(href)!.index) : href);
  const mark = (
    <>
      <ImageIcon size={14} />
      {name}
    </>
  );
  if (isWritten) {
    return (
      <button type="button" className="Markdown-picture" onClick={() => writtenPictures.open(name, href)}>
        {mark}
      </button>
    );
  }
  return (
    <Link href={href}>
      <span className="Markdown-picture">{mark}</span>
    </Link>
  );
}
