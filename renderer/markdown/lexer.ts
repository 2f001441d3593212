/** Markdown as the assistant writes it, in the tokens of its blocks. No HTML is ever made of it. */
import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked';

export type { Token, Tokens };
export type Links = Readonly<Record<string, { href: string; title: string }>>;

/** Chinese and Japanese text follows a word or an address without a space. */
const EAST_ASIAN = /[\u3000-\u30ff\u3400-\u9fff\uff00-\uffef]/;
/** Right beside such a text the strict rules take `**“this”**` for asterisks. */
const STRONG = /^\*\*(?![\s*])((?:\\.|[^\\*\n`])*[^\s*\\`])\*\*(?!\*)/;

const plainTokenizer = new Tokenizer();

const marked = new Marked({
  gfm: true,
  // Lines of an address or a poem stay lines.
  breaks: true,
  tokenizer: {
    url(source) {
      const end = source.search(EAST_ASIAN);
      if (end < 0) return false;
      return Object.getPrototypeOf(plainTokenizer).url.call(this, source.slice(0, end));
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
