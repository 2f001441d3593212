/** Soft colours for code. It reads line by line, so that a line which does not change is never read again. */

type Kind = 'comment' | 'string' | 'number' | 'keyword';
export interface CodePart {
  text: string;
  kind: Kind | null;
}
export interface CodeLine {
  text: string;
  /** What ends the comment or string in which the line begins. */
  within: Span | null;
  parts: readonly CodePart[];
  leaves: Span | null;
}
interface Span {
  kind: Kind;
  end: string;
}

interface Language {
  /** What begins a comment that goes on to the end of its line. */
  comment?: string;
  /** What may go on over several lines. */
  spans?: readonly (readonly [start: string, end: string, kind: Kind])[];
  quotes?: string;
  keywords: RegExp;
}

const words = (list: string, flags = '') =>
  new RegExp(`(?:${list.trim().split(/\s+/).join('|')})(?![\\w$-])`, `y${flags}`);

const BLOCK_COMMENT = ['/*', '*/', 'comment'] as const;
const TEMPLATE = ['`', '`', 'string'] as const;

const script: Language = {
  comment: '//',
  spans: [BLOCK_COMMENT, TEMPLATE],
  quotes: `'"`,
  keywords: words(`
    abstract any as async await boolean break case catch class const continue default delete do else enum export extends
    false finally for from function get if implements import in instanceof interface keyof let new null number of
    private protected public readonly return satisfies set static string super switch this throw true try type typeof
    undefined unknown var void while yield`),
};
const compiled: Language = {
  comment: '//',
  spans: [BLOCK_COMMENT, ['"""', '"""', 'string'], TEMPLATE],
  quotes: `'"`,
  keywords: words(`
    abstract as async await bool boolean break byte case catch chan char class const continue crate data def default
    defer do double else enum extends extern false final finally float fn for foreach fun func go goto guard if impl
    implements import in include int interface internal let long loop match mod module move mut namespace new nil null
    nullptr object operator override package private protected protocol pub public range ref return self short signed
    sizeof static string struct super switch template this throw throws trait true try type typedef union unsafe
    unsigned use using val var virtual void volatile when where while yield`),
};
const python: Language = {
  comment: '#',
  spans: [
    ['"""', '"""', 'string'],
    ["'''", "'''", 'string'],
  ],
  quotes: `'"`,
  keywords: words(`
    and as assert async await break case class continue def del elif else except False finally for from global if import
    in is lambda match None nonlocal not or pass raise return self True try while with yield`),
};
const shell: Language = {
  comment: '#',
  quotes: `'"`,
  keywords: words(`
    break case cd cp do done echo elif else esac exit export fi for function if in local mkdir mv read return rm set
    source sudo then unset until while`),
};
const ruby: Language = {
  comment: '#',
  quotes: `'"`,
  keywords: words(`
    alias and begin break case class def do else elsif end ensure false for if in module next nil not or raise require
    rescue return self super then true unless until when while yield`),
};
const sql: Language = {
  comment: '--',
  spans: [BLOCK_COMMENT],
  quotes: `'"`,
  keywords: words(
    `add all alter and as asc begin between by case check commit constraint count create cross default delete desc
    distinct drop else end exists foreign from full group having if in index inner insert into is join key left like
    limit not null offset on or order outer primary references right rollback select set sum table then top transaction
    union unique update using values view when where with`,
    'i',
  ),
};
const styles: Language = {
  spans: [BLOCK_COMMENT],
  quotes: `'"`,
  keywords: /@[\w-]+|!important|[\w-]+(?=\s*:\s)/y,
};
const markup: Language = {
  spans: [['<!--', '-->', 'comment']],
  quotes: `"`,
  keywords: /<[/!?]?[\w:-]+|[/?]?>/y,
};
const json: Language = { comment: '//', quotes: '"', keywords: words('true false null') };
const settings: Language = {
  comment: '#',
  quotes: `'"`,
  keywords: /(?:true|false|null|yes|no)(?![\w-])|[\w.-]+(?=\s*[:=](?:\s|$))/y,
};

const LANGUAGES: Readonly<Record<string, readonly [Language, names: string]>> = {
  script: [script, 'js javascript jsx mjs cjs ts typescript tsx mts cts vue svelte'],
  compiled: [
    compiled,
    'c h cpp c++ cc hpp cs csharp c# java kotlin kt swift go golang rust rs php dart scala groovy objc objective-c proto',
  ],
  python: [python, 'py python python3 ipython'],
  shell: [shell, 'sh bash zsh shell console terminal fish dockerfile docker makefile make powershell ps1'],
  ruby: [ruby, 'rb ruby elixir ex'],
  sql: [sql, 'sql mysql postgres postgresql sqlite plsql'],
  styles: [styles, 'css scss less sass'],
  markup: [markup, 'html xml svg xhtml htm'],
  json: [json, 'json json5 jsonc'],
  settings: [settings, 'yaml yml toml ini conf properties env'],
};
const byName = new Map(
  Object.values(LANGUAGES).flatMap(([language, names]) => names.split(' ').map(name => [name, language] as const)),
);

export const languageOf = (name: string): Language | null => byName.get(name.toLowerCase()) ?? null;

const NUMBER = /(?:0x[\da-f_]+|\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?)[a-z%]*/iy;
const WORD = /[\p{L}\p{N}_$]+/uy;

function matchAt(pattern: RegExp, text: string, at: number): string | null {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? null;
}

/** Null for a quote that nothing closes, as an apostrophe or a lifetime. */
function quoted(text: string, at: number): string | null {
  for (let to = at + 1; to < text.length; to++) {
    if (text[to] === text[at]) return text.slice(at, to + 1);
    if (text[to] === '\\') to++;
  }
  return null;
}

/** No person wrote a longer one, and its colours would keep the page busy. */
const LONGEST_LINE = 2_000;

function readLine(text: string, language: Language, within: Span | null): CodeLine {
  if (text.length > LONGEST_LINE) return { text, within, parts: [{ text, kind: null }], leaves: within };
  const parts: CodePart[] = [];
  let open = within;
  let at = 0;
  const add = (part: string, kind: Kind | null) => {
    const last = parts.at(-1);
    if (last && last.kind === kind) last.text += part;
    else parts.push({ text: part, kind });
    at += part.length;
  };
  while (at < text.length) {
    if (open) {
      const end = text.indexOf(open.end, at);
      add(end < 0 ? text.slice(at) : text.slice(at, end + open.end.length), open.kind);
      if (end >= 0) open = null;
      continue;
    }
    const span = language.spans?.find(([start]) => text.startsWith(start, at));
    if (span) {
      const [start, end, kind] = span;
      add(start, kind);
      open = { kind, end };
    } else if (language.comment && text.startsWith(language.comment, at)) add(text.slice(at), 'comment');
    else if (language.quotes?.includes(text[at]!)) {
      const string = quoted(text, at);
      add(string ?? text[at]!, string === null ? null : 'string');
    } else {
      const keyword = matchAt(language.keywords, text, at);
      const number = keyword === null ? matchAt(NUMBER, text, at) : null;
      if (keyword !== null) add(keyword, 'keyword');
      else if (number !== null) add(number, 'number');
      else add(matchAt(WORD, text, at) ?? text[at]!, null);
    }
  }
  return { text, within, parts, leaves: open };
}

const isSameSpan = (left: Span | null, right: Span | null) => left?.end === right?.end && left?.kind === right?.kind;

/** The lines with their parts; a line that was read before in the same place is the same object. */
export function highlight(
  lines: readonly string[],
  language: Language,
  before: readonly CodeLine[] = [],
): readonly CodeLine[] {
  let within: Span | null = null;
  return lines.map((text, at) => {
    const held = before[at];
    const line: CodeLine =
      held && held.text === text && isSameSpan(held.within, within) ? held : readLine(text, language, within);
    within = line.leaves;
    return line;
  });
}
