/** Markdown as the assistant writes it, in the tokens of its blocks. No HTML is ever made of it. */
import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked';

export type { Token, Tokens };
export type Links = Readonly<Record<string, { href: string; title: string }>>;

/** In Chinese and Japanese text it follows an address without a space. */
const WIDE_PUNCTUATION = /[\u3000-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65“”‘’…]/;
/** Right beside such a text the strict rules take `**“this”**` for asterisks. */
const STRONG = /^\*\*(?![\s*])((?:\\.|[^\\*\n`])*[^\s*\\`])\*\*(?!\*)/;

const marked = new Marked({
  gfm: true,
  // Lines of an address or a poem stay lines.
  breaks: true,
  tokenizer: {
    url(source) {
      const end = source.search(WIDE_PUNCTUATION);
      return end < 0 ? false : Tokenizer.prototype.url.call(this, source.slice(0, end));
    },
  },
  extensions: [
    {
      name: 'strong',
      level: 'inline',
      start: source => source.indexOf('**'),
      tokenizer(source) {
        const [raw, text] = STRONG.exec(source) ?? [];
        if (raw === undefined || text === undefined) return undefined;
        return { type: 'strong', raw, text, tokens: this.lexer.inlineTokens(text) };
      },
    },
  ],
});

/** `links` are the addresses that the text before this one has named. */
export function lexMarkdown(source: string, links: Links = {}): Token[] {
  const lexer = new Lexer(marked.defaults);
  Object.assign(lexer.tokens.links, links);
  return [...lexer.lex(source)];
}
