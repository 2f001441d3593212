import assert from 'node:assert/strict';
import test from 'node:test';
import { countWork } from '../../shared/testing/countWork.ts';
import { withoutReferences } from './entities.ts';
import { lexMarkdown, type Token, type Tokens } from './lexer.ts';

const TAGS: Readonly<Record<string, string>> = {
  strong: 'b',
  em: 'i',
  del: 's',
  codespan: 'code',
  sub: 'sub',
  kbd: 'kbd',
};

/** The words of one paragraph with short tags. */
function shown(token: Token): string {
  const { type, text, tokens, href } = token as Tokens.Generic;
  const inside = tokens?.map(shown).join('') || text || '';
  if (type === 'link' || type === 'image') return `<${href || type}>${inside}</>`;
  if (type === 'br') return '|';
  if (type === 'formula') return `⟦${text}⟧`;
  if (type === 'note') return `^${text}`;
  return type in TAGS ? `<${TAGS[type]}>${inside}</>` : inside;
}
const read = (source: string) => lexMarkdown(source).map(shown).join('');

test('emphasis, code and links are told from signs that mean themselves', () => {
  const cases: [string, string][] = [
    ['3~5天，费用7~10元', '3~5天，费用7~10元'],
    ['2*3 + 4*5, 2**3**4, a_b_c', '2*3 + 4*5, 2**3**4, a_b_c'],
    ['~~gone~~ ~here~', '<s>gone</> ~here~'],
    ['***x*** **a *b*** *c **d***', '<i><b>x</></> <b>a <i>b</></> <i>c <b>d</></>'],
    ['答案**重点：**内容，他说**“好”**了', '答案<b>重点：</>内容，他说<b>“好”</>了'],
    ['**[0, 1)** and **.env**', '<b>[0, 1)</> and <b>.env</>'],
    ['`` a`b `` and `c', '<code>a`b</> and `c'],
    ['\\*a\\* and a  \nb', '*a* and a|b'],
    ['[a *b*](https://a.b/c_(d) "t").', '<https://a.b/c_(d)>a <i>b</></>.'],
    ['[![p](https://a.b/p.png)](https://c.d)', '<https://c.d><image>p</></>'],
    ['[https://a.b](https://a.b)', '<https://a.b>https://a.b</>'],
    [
      '见https://a.b/c。(www.d.e), f@g.hi!',
      '见<https://a.b/c>https://a.b/c</>。(<http://www.d.e>www.d.e</>), <mailto:f@g.hi>f@g.hi</>!',
    ],
    ['<https://a.b> <b>c</b> 1 < 2', '<https://a.b>https://a.b</> <b>c</b> 1 < 2'],
    ['**他说：*好*。**后 **Use "*x*" now**', '<b>他说：<i>好</>。</>后 <b>Use "<i>x</>" now</>'],
    ['**他说*好***了，*说：**好**。*', '<b>他说<i>好</></>了，<i>说：<b>好</>。</>'],
    ['***重点**内容*后', '<i><b>重点</>内容</>后'],
    ['**一****二**与**粗***斜*', '<b>一</><b>二</>与<b>粗</><i>斜</>'],
    [
      '运行**`a`**命令，编辑**.env**和**@x**，共**$5**，他说**"好"**了',
      '运行<b><code>a</></>命令，编辑<b>.env</>和<b>@x</>，共<b>$5</>，他说<b>"好"</>了',
    ],
    ['价格*，运费*。单位（$）**元**（$）', '价格*，运费*。单位（$）<b>元</>（$）'],
    ['**A**pplication, habl**o**, *n*th, **a*b*c**', '<b>A</>pplication, habl<b>o</>, <i>n</>th, <b>a*b*c</>'],
    ['x**n + y**n, f(**a, 2**3)', 'x**n + y**n, f(**a, 2**3)'],
    ['**$5** or **A$**, ($5*x*–US$)', '<b>$5</> or <b>A$</>, ($5*x*–US$)'],
    [
      '**So** $a_1*b*c_2$ and \\(\\hat{x}*y*\\), \\[ a\\_b \\], $$\\{x\\}$$.',
      '<b>So</> ⟦$a_1*b*c_2$⟧ and ⟦\\(\\hat{x}*y*\\)⟧, ⟦\\[ a\\_b \\]⟧, ⟦$$\\{x\\}$$⟧.',
    ],
    ['$x$, $ABCD$, $42$, $ u $, 得$x=3$。', '⟦$x$⟧, ⟦$ABCD$⟧, ⟦$42$⟧, ⟦$ u $⟧, 得⟦$x=3$⟧。'],
    ['From $5 *to* $10, $5 or *US$* 6, \\$5 *x*$', 'From $5 <i>to</> $10, $5 or <i>US$</> 6, $5 <i>x</>$'],
    ['$35–$45, US$5 to US$6, =A4*$B$1, $1,200 and 5$', '$35–$45, US$5 to US$6, =A4*$B$1, $1,200 and 5$'],
    ['In $HOME and $PATH, $_POST and $_GET, $ or $', 'In $HOME and $PATH, $_POST and $_GET, $ or $'],
    ['5 $ or 6 $, $5/€4/$ 6 y $ 7, $ cd ..\n$ ls', '5 $ or 6 $, $5/€4/$ 6 y $ 7, $ cd ..|$ ls'],
    ['The $n$th of $m$ *x*', 'The ⟦$n$⟧th of ⟦$m$⟧ <i>x</>'],
    ['$$ is *fair*, $$$ is **not**', '$$ is <i>fair</>, $$$ is <b>not</>'],
    ["Joe's ($$), Al ($$), ($) or ($)", "Joe's ($$), Al ($$), ($) or ($)"],
    ['\\[1\\] \\(see *below*\\)', '[1] (see <i>below</>)'],
    ['$a `$` b$ `\\(x\\)` $a\n\nb$', '$a <code>$</> b$ <code>\\(x\\)</> $ab$'],
    ['$$\na &= b \\\\\n- c*d*\n$$\nand *so*', '⟦$$\na &= b \\\\\n- c*d*\n$$⟧and <i>so</>'],
    ['So:\n\\[\n# x\n\\]', 'So:⟦\\[\n# x\n\\]⟧'],
    ['> $$\n> x\n> $$', '⟦$$\nx\n$$⟧'],
    ['Tired.[^1] Not [^abc], x[^a b], [^2]', 'Tired.^1 Not [^abc], x[^a b], ^2'],
    ['[^1]: *So*\n[^2]: https://a.b', '^1 <i>So</>|^2 <https://a.b>https://a.b</>'],
    ['H<sub>2</sub>O, <KBD>a *b*</KBD>, <u>c, <b>d</b>', 'H<sub>2</>O, <kbd>a <i>b</></>, <u>c, <b>d</b>'],
    ['> [!WARNING]\n> Not *so*', '<b>Warning</>|Not <i>so</>'],
    ['דוא״ל: ב-lena@a.example', 'דוא״ל: ב-<mailto:lena@a.example>lena@a.example</>'],
    ['[a *b](c\\', '[a *b](c\\'],
    ['[a][1] [1] [2]\n\n[1]: https://a.b', '<https://a.b>a</> <https://a.b>^1</> [2]'],
  ];
  for (const [source, expected] of cases) assert.equal(read(source), expected, source);
});

test('signs that are written by their names are shown', () => {
  const written =
    '&Eacute;t&eacute; &Delta;x &szlig;&yuml;&Omega;&sigma; &#8364;&#x20ac; 3 &lt; 4 &vert; &nothing; AT&T;';
  assert.equal(withoutReferences(written), 'Été Δx ßÿΩσ €€ 3 < 4 | &nothing; AT&T;');
});

test('no text takes long to read or nests without end', () => {
  const depthOf = (tokens: readonly Token[] = []): number =>
    1 +
    Math.max(0, ...tokens.map(token => depthOf((token as Tokens.Generic).items ?? (token as Tokens.Generic).tokens)));
  const worked = countWork();
  for (const piece of [
    '>',
    '- ',
    '1. ',
    '> - ',
    '[',
    '![a](',
    '[a](<b',
    '*a **b ',
    '_a __b ',
    '`a',
    '`a``',
    '<a ',
    '<!--',
    'a@',
    'www.a',
    'x',
  ]) {
    assert.ok(depthOf(lexMarkdown(piece.repeat(8_000))) < 60, piece);
  }
  // Together some tenths of a second; any of them took minutes, or the whole page.
  assert.ok(worked() < 10_000);
});
