/** Character references, as `&amp;` and `&#8364;`: the names that people write in texts. */
const inARow = (first: number, names: string): [string, string][] =>
  names.split(' ').map((name, at) => [name, String.fromCodePoint(first + at)]);
const pairs = (list: string): [string, string][] => list.split(' ').map(pair => [pair.slice(0, -1), pair.slice(-1)]);

const NAMES = new Map([
  ...inARow(
    0xa0,
    'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest',
  ),
  ...inARow(
    0xc0,
    'Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig',
  ),
  ...inARow(
    0xe0,
    'agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml',
  ),
  ...inARow(0x391, 'Alpha Beta Gamma Delta Epsilon Zeta Eta Theta Iota Kappa Lambda Mu Nu Xi Omicron Pi Rho'),
  ...inARow(0x3a3, 'Sigma Tau Upsilon Phi Chi Psi Omega'),
  ...inARow(
    0x3b1,
    'alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho sigmaf sigma tau upsilon phi chi psi omega',
  ),
  ...pairs(
    `amp& lt< gt> quot" apos' ast* lowbar_ grave\` vert| verbar| num# dollar$ percnt% lpar( rpar) lsqb[ rsqb] lbrack[ rbrack]`,
  ),
  ...pairs(
    'lcub{ rcub} lbrace{ rbrace} bsol\\ sol/ colon: semi; comma, period. excl! quest? equals= plus+ commat@ Hat^',
  ),
  ...pairs('OEligŒ oeligœ ScaronŠ scaronš YumlŸ fnofƒ circˆ tilde˜ thetasymϑ upsihϒ pivϖ straightphiϕ varepsilonϵ'),
  ...pairs('ndash– mdash— horbar― lsquo‘ rsquo’ sbquo‚ ldquo“ rdquo” bdquo„ dagger† Dagger‡ bull• hellip… permil‰'),
  ...pairs('prime′ Prime″ lsaquo‹ rsaquo› oline‾ frasl⁄ euro€ imageℑ weierp℘ realℜ trade™ alefsymℵ half½ hbarℏ ellℓ'),
  ...pairs('larr← uarr↑ rarr→ darr↓ harr↔ varr↕ crarr↵ lArr⇐ uArr⇑ rArr⇒ dArr⇓ hArr⇔ map↦'),
  ...pairs('forall∀ part∂ exist∃ empty∅ nabla∇ isin∈ notin∉ ni∋ prod∏ sum∑ minus− lowast∗ radic√ prop∝ infin∞ ang∠'),
  ...pairs('and∧ or∨ cap∩ cup∪ int∫ there4∴ because∵ sim∼ cong≅ asymp≈ ne≠ equiv≡ le≤ ge≥ sub⊂ sup⊃ nsub⊄ sube⊆ supe⊇'),
  ...pairs('oplus⊕ otimes⊗ perp⊥ sdot⋅ lceil⌈ rceil⌉ lfloor⌊ rfloor⌋ lang⟨ rang⟩ loz◊ spades♠ clubs♣ hearts♥ diams♦'),
  ...pairs('check✓ cross✗ star☆ starf★ phone☎ female♀ male♂ sung♪ flat♭ sharp♯ ensp\u2002 emsp\u2003 thinsp\u2009'),
  ...pairs('zwnj\u200c zwj\u200d lrm\u200e rlm\u200f'),
]);

const REFERENCE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z][a-z\d]{1,11}));/gi;

export const withoutReferences = (text: string): string =>
  text.includes('&')
    ? text.replace(REFERENCE, (reference, decimal?: string, hexadecimal?: string, name?: string) => {
        if (name) return NAMES.get(name) ?? reference;
        const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal!, 16);
        const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
        return isCharacter ? String.fromCodePoint(code) : '\ufffd';
      })
    : text;
