/** The words of an answer without its markup, which a screen reader would spell out. */
export const spokenWords = (markdown: string): string =>
  markdown
    // The line below the head of a table, a rule, and the fences of code
    .replace(/^[ \t]*(?:[|:\- \t]{3,}|[`~]{3,}.*)$/gm, '')
    .replace(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, '$1')
    .replace(/^[ \t]*(?:#{1,6}|>+)[ \t]+/gm, '')
    .replace(/[*`|]+|~~|(?<![\p{L}\d])_+|_+(?![\p{L}\d])/gu, '');
