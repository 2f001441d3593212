/** What a Markdown text says, for who hears it: `3*4` stays a product, and a link is its words. */
import { withoutReferences } from './entities.ts';
import { lexMarkdown, type Token, type Tokens } from './lexer.ts';

const inlineWords = (tokens: readonly Token[] = []): string => tokens.map(wordsOf).join('');
const lines = (tokens: readonly Token[] = []): string => tokens.map(wordsOf).filter(Boolean).join('\n');

function wordsOf(token: Token): string {
  switch (token.type) {
    case 'list': {
      const { items, ordered, start } = token as Tokens.List;
      return items.map((item, at) => `${ordered ? `${Number(start) + at}. ` : ''}${lines(item.tokens)}`).join('\n');
    }
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      return [header, ...rows].map(row => row.map(cell => inlineWords(cell.tokens)).join(', ')).join('\n');
    }
    case 'blockquote':
      return lines(token.tokens);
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

export const plainWords = (markdown: string): string => lines(lexMarkdown(markdown)).trim();
