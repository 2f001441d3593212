/** The first words of what the assistant made, for a small picture of it. */
export interface SheetLine {
  text: string;
  isHeading: boolean;
}

const LINES = 14;
const LINE_CHARS = 160;

const firstOf = (all: Iterable<SheetLine>): SheetLine[] => {
  const lines: SheetLine[] = [];
  for (const { text, isHeading } of all) {
    const words = text.replaceAll(/\s+/g, ' ').trim().slice(0, LINE_CHARS);
    if (words) lines.push({ text: words, isHeading });
    if (lines.length === LINES) break;
  }
  return lines;
};

/** Of a page only what stands in these, as text: nothing of it is ever drawn as it is written. */
const SAYS = 'h1, h2, h3, h4, h5, h6, p, li';

function linesOfPage(html: string): SheetLine[] {
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const one of page.querySelectorAll('script, style, template, noscript, svg, [hidden]')) one.remove();
  const said = [...page.querySelectorAll(SAYS)].filter(one => !one.parentElement?.closest(SAYS));
  return firstOf(said.map(one => ({ text: one.textContent, isHeading: one.matches('h1, h2, h3, h4, h5, h6') })));
}

const MARKED = /^(#{1,6} |[-*+] |> )?(.*?)#*$/;

export function firstLinesOf(text: string, mimeType: string): SheetLine[] {
  const type = mimeType.split(';', 1)[0]!.trim().toLowerCase();
  if (type === 'text/html') return linesOfPage(text);
  // Markup that isn't a page has no words to show.
  if (/xml/.test(type)) return [];
  const isMarkdown = type === 'text/markdown';
  return firstOf(
    text.split('\n', LINES * 4).map(line => {
      const [, mark = '', words = ''] = (isMarkdown && MARKED.exec(line)) || [];
      return isMarkdown
        ? { text: words.replaceAll(/[*_`]/g, ''), isHeading: mark.startsWith('#') }
        : { text: line, isHeading: false };
    }),
  );
}
