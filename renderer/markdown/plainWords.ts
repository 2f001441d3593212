/** What a Markdown text says, for who hears it: `3*4` stays a product, and a link is its words. */
import { withoutReferences } from './entities.ts';
import { lexMarkdown, numbersOf, type Token, type Tokens } from './lexer.ts';

const inlineWords = (tokens: readonly Token[] = []): string => tokens.map(wordsOf).join('');
const lines = (tokens: readonly Token[] = []): string => tokens.map(wordsOf).filter(Boolean).join('\n');

const POWERS: Readonly<Record<string, string>> = { 2: '²', 3: '³' };

/** `\\frac{1}{2}` is 1/2, and `x^2` is x². */
const formulaWords = (written: string): string =>
  written
    .replace(/^(?:\$\$?|\\[([])|(?:\$\$?|\\[)\]])$/g, '')
    .replace(/\\[dt]?frac\s*\{([^{}]*)\}\s*\{([^{}]*)\}/g, '$1/$2')
    .replace(/\^(?:\{([23])\}|([23])(?!\d))/g, (_, inside: string, plain: string) => POWERS[inside ?? plain]!)
    .replace(/\\(?:cdot|times)\b/g, '×')
    .replace(/\\(?:left|right|begin\{\w+\*?\}|end\{\w+\*?\}|text|mathrm|[,;:! \\])/g, ' ')
    .replace(/(\\[a-z]+)\{/gi, '$1 ')
    .replace(/\\(?=[a-z$%&#_])|[{}]|(?<!\\)&/gi, '')
    .replace(/\s+/g, ' ')
    .trim();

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
    case 'note':
    case 'checkbox':
      return '';
    default: {
      const { tokens, text = '' } = token as Tokens.Generic & { text?: string };
      if (tokens && tokens.length > 0) return inlineWords(tokens);
      return token.type === 'text' ? withoutReferences(text) : text;
    }
  }
}

export const plainWords = (markdown: string): string =>
  lines(lexMarkdown(markdown))
    .trim()
    .replace(/\n{2,}/g, '\n');
