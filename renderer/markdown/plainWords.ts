/** What a Markdown text says, for who hears it: `3*4` stays a product, and a link is its words. */
import { withoutReferences } from './entities.ts';
import { withoutSigns } from './formulas.ts';
import { lexMarkdown, numbersOf, type Token, type Tokens } from './lexer.ts';

const withoutBlank = (words: string) => (words.endsWith('\n') ? words : words.trimEnd());
/** Without the numbers of notes, and the blank before them. */
const inlineWords = (tokens: readonly Token[] = []): string =>
  tokens.reduce((words, token) => (isNote(token) ? withoutBlank(words) : words + wordsOf(token)), '');
const lines = (tokens: readonly Token[] = []): string => tokens.map(wordsOf).filter(Boolean).join('\n');

const POWERS: Readonly<Record<string, string>> = { 2: '²', 3: '³', '\\circ': '°' };
const grouped = (part: string) => (/[\s+−-]/.test(part.trim()) ? `(${part.trim()})` : part);

/** `\frac{1}{2}` is 1/2, `x^2` is x², and names lose their signs. */
function formulaWords(written: string): string {
  let words = withoutSigns(written)
    .replace(
      /\\(?:left|right|big[lr]?|quad|qquad|text|mathrm|begin\{\w+\*?\}|end\{\w+\*?\})(?![a-z])|\\[,;:! \\]/gi,
      ' ',
    )
    .replace(/\^(?:\{([23]|\\circ)\}|([23]|\\circ)(?!\d))/g, (_, inside, alone) => POWERS[inside ?? alone]!);
  // From within: what stands in a root or a fraction may hold others.
  for (let depth = 0; depth < 8 && words.includes('{'); depth++) {
    words = words
      .replace(
        /\\[dt]?frac\s*\{([^{}]*)\}\s*\{([^{}]*)\}/g,
        (_, above, below) => ` ${grouped(above)}/${grouped(below)}`,
      )
      .replace(/(?<!frac\s*|\}\s*)\{([^{}]*)\}/g, (_, inside) => ` ${grouped(inside)}`);
  }
  return words
    .replace(/\\(?:cdot|times)(?![a-z])/g, '×')
    .replace(/\\([a-z]+)/gi, ' $1 ')
    .replace(/[{}\\&]/g, '')
    .replace(/\s+/g, ' ')
    .replace(/\(\(([^()]*)\)\)/g, '($1)')
    .replace(/(?<=[(^_]) | (?=[),.;:²³°^_])/g, '')
    .trim();
}

const isNote = ({ type, tokens }: Tokens.Generic): boolean =>
  type === 'note' || (type === 'link' && tokens?.every(isNote) === true);

function wordsOf(token: Token): string {
  switch (token.type) {
    case 'list': {
      const { items, ordered } = token as Tokens.List;
      const numbers = numbersOf(token as Tokens.List);
      return items.map((item, at) => `${ordered ? `${numbers[at]}. ` : ''}${lines(item.tokens)}`).join('\n');
    }
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      return [header, ...rows].map(row => row.map(cell => inlineWords(cell.tokens)).join(', ')).join('\n');
    }
    case 'blockquote':
      return lines(token.tokens);
    case 'formula':
      return token['isLine'] ? `\n${formulaWords(token.raw)}\n` : formulaWords(token.raw);
    case 'br':
      return '\n';
    case 'html':
      return token.raw.replace(/<br\s*\/?>/gi, '\n').replace(/<!--[\s\S]*?-->|<[^<>]*>/g, '');
    case 'hr':
    case 'space':
    case 'def':
    case 'checkbox':
      return '';
    default: {
      const { tokens, text = '' } = token as Tokens.Generic & { text?: string };
      if (tokens && tokens.length > 0) return inlineWords(tokens);
      return token.type === 'text' ? withoutReferences(text) : text;
    }
  }
}

export const plainWords = (markdown: string): string => lines(lexMarkdown(markdown)).trim().replace(/\n\s+/g, '\n');
