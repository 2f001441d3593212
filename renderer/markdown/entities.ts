/** Character references, as `&amp;` and `&#8364;`. Only the names that people write in texts. */
const NAMES = new Map(
  Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    nbsp: '\u00a0',
    shy: '\u00ad',
    ensp: '\u2002',
    emsp: '\u2003',
    copy: '©',
    reg: '®',
    trade: '™',
    deg: '°',
    plusmn: '±',
    times: '×',
    divide: '÷',
    minus: '−',
    middot: '·',
    hellip: '…',
    ndash: '–',
    mdash: '—',
    bull: '•',
    sect: '§',
    para: '¶',
    dagger: '†',
    permil: '‰',
    larr: '←',
    uarr: '↑',
    rarr: '→',
    darr: '↓',
    harr: '↔',
    euro: '€',
    pound: '£',
    yen: '¥',
    cent: '¢',
    lsquo: '‘',
    rsquo: '’',
    ldquo: '“',
    rdquo: '”',
    sbquo: '‚',
    bdquo: '„',
    laquo: '«',
    raquo: '»',
    frac12: '½',
    frac14: '¼',
    frac34: '¾',
    sup1: '¹',
    sup2: '²',
    sup3: '³',
    le: '≤',
    ge: '≥',
    ne: '≠',
    infin: '∞',
    asymp: '≈',
    sum: '∑',
    radic: '√',
    pi: 'π',
    alpha: 'α',
    beta: 'β',
    gamma: 'γ',
    micro: 'µ',
  }),
);

const REFERENCE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z][a-z\d]{1,9}));/gi;

export const withoutReferences = (text: string): string =>
  text.includes('&')
    ? text.replace(REFERENCE, (reference, decimal?: string, hexadecimal?: string, name?: string) => {
        if (name) return NAMES.get(name) ?? reference;
        const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal!, 16);
        const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
        return isCharacter ? String.fromCodePoint(code) : '\ufffd';
      })
    : text;
