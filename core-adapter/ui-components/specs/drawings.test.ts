import assert from 'node:assert/strict';
import test from 'node:test';
import { countWork } from '../../../shared/testing/countWork.ts';
import { HOSTILE_DRAWINGS } from '../testing/hostileMarkup.ts';
import { readUiMermaidSpec, uiMermaidSourceIssue, utf8Bytes } from './mermaidSpec.ts';
import { uiSvgIsCanonicalG1, uiSvgSanitizeG1 } from './svgSanitizer.ts';
import { readSvgSpec } from './svgSpec.ts';

const clean = (inner: string) => {
  const result = uiSvgSanitizeG1(`<svg>${inner}</svg>`);
  return result.ok ? result.svg.slice(5, -6) : result.reason;
};

test('nothing of a hostile drawing is left that could run, load or lead anywhere', () => {
  for (const [hostile, left] of [
    ...HOSTILE_DRAWINGS,
    ['<script>alert(1)</script>', ''],
    ['<g><script><g/></script><path d="M0 0"/></g>', '<g><path d="M0 0"/></g>'],
    ['<SCRIPT>alert(1)</SCRIPT>', ''],
    ['<svg:script xmlns:svg="http://www.w3.org/2000/svg">alert(1)</svg:script>', ''],
    ['<foreignObject><body onload="alert(1)"/></foreignObject>', ''],
    ['<image href="https://example.com/x.png"/>', ''],
    ['<a href="javascript:alert(1)"><text>Click</text></a>', ''],
    ['<animate attributeName="href" to="javascript:alert(1)"/>', ''],
    ['<set attributeName="onmouseover" to="alert(1)"/>', ''],
    ['<style>@import "https://example.com/x.css"</style>', ''],
    ['<g onload="alert(1)" OnClick="alert(1)"/>', '<g/>'],
    ['<g style="background:url(https://example.com)" class="Button"/>', '<g/>'],
    ['<use href="https://example.com/x.svg#a"/>', '<use/>'],
    ['<use xlink:href="#a" href="#a"/>', '<use href="#a"/>'],
    ['<use href="&#35;a"/>', '<use href="#a"/>'],
    ['<path href="#a"/>', '<path/>'],
    ['<path fill="url(https://example.com/a)"/>', '<path/>'],
    ['<path fill="url(#a) url( &quot;//example.com&quot; )"/>', '<path/>'],
    ['<path fill="URL( #a )"/>', '<path fill="URL( #a )"/>'],
    ['<path fill="u\\72l(#a)"/>', '<path/>'],
    ['<path fill="java&#115;cript :alert(1)"/>', '<path/>'],
    ['<path fill="&lt;script&gt;"/>', '<path/>'],
    ['<g id="1a" xmlns="http://www.w3.org/2000/svg"/>', '<g/>'],
    ['<g>words</g><text>1 &lt; 2 &#0;&#xD800;</text>', '<g></g><text>1 &lt; 2 \uFFFD\uFFFD</text>'],
    ['<text aria-label=\'say "hi"\'/>', '<text aria-label="say &quot;hi&quot;"/>'],
    ['<!-- <script> --><?xml version="1.0"?><g/>', '<g/>'],
    ['<![CDATA[<script>]]>', 'malformed'],
    ['<!DOCTYPE svg [<!ENTITY a "b">]>', 'malformed'],
    ['<text>&a;</text>', 'entity'],
    ['<text>&nbsp;</text>', 'entity'],
    ['<g x="1" x="2"/>', 'malformed'],
    ['<g x=1/>', 'malformed'],
    ['<g "><script>alert(1)</script>', 'malformed'],
    ['<g><path></g></path>', 'unbalanced'],
    ['</svg><svg>', 'root'],
    ['</svg><script>', 'root'],
    ['<g>'.repeat(32) + '</g>'.repeat(32), 'too_deep'],
    ['<g/>'.repeat(2_000), 'too_many'],
    ['é'.repeat(32_768), 'too_large'],
  ] as const) {
    const result = clean(hostile);
    assert.equal(result, left, hostile.slice(0, 80));
    if (result.startsWith('<')) assert.ok(uiSvgIsCanonicalG1(`<svg>${result}</svg>`), `${result} stays as it is`);
  }
  const first = uiSvgSanitizeG1('<svg onload="alert(1)"></svg>');
  assert.deepEqual(first, { ok: true, svg: '<svg></svg>', dropped: 1 });
  assert.equal(uiSvgIsCanonicalG1('<svg onload="alert(1)"></svg>'), false);
  for (const other of [null, '', 'words', '<g/>', 'a<svg/>', '<svg/>b'])
    assert.equal(uiSvgSanitizeG1(other).ok, false, JSON.stringify(other));
});

test('a drawing that would draw without an end is not read', () => {
  const read = (inner: string) => readSvgSpec({ kind: 'svg', svg: `<svg>${inner}</svg>` }) !== null;
  const doubling = (count: number, uses: (at: number) => string) =>
    `<g id="g0"><path d="M0 0"/></g>${Array.from({ length: count }, (_, at) => `<g id="g${at + 1}">${uses(at).repeat(2)}</g>`).join('')}`;
  const use = (at: number) => `<use href="#g${at}"/>`;
  assert.ok(read(doubling(5, use)));
  assert.ok(!read(doubling(16, use)));
  assert.ok(!read(doubling(16, at => `<path clip-path="url(#g${at})"/>`)));
  assert.ok(!read('<g id="a"><use href="#b"/></g><g id="b"><use href="#a"/></g>'));
  assert.ok(!read('<g id="a"><use href="#a"/></g>'));
  const dots = '<path d="M0 0"/>'.repeat(200);
  assert.ok(!read(`<marker id="m">${dots}</marker><path marker-mid="url(#m)" d="M${'1 2 '.repeat(50)}"/>`));
  assert.ok(!read('<g onload="alert(1)"/>'));
});

test('the source of a diagram only draws', () => {
  for (const [source, issue] of [
    ['graph TD; A-->B', null],
    ['graph TD; A["About // this"]', null],
    [' \n', 'empty'],
    [5, 'empty'],
    ['é'.repeat(16_385), 'too_large'],
    ['%% {init: {}}%% https://example.com', 'init_directive'],
    ['graph TD\n  Click A call()', 'interaction'],
    ['graph TD; A[" < / script"]', 'html'],
    ['graph TD; A["<abbr>"]', null],
    ['graph TD; A["metadata:"]', 'url'],
    ['graph TD; A["//example.com"]', 'url'],
  ] as const) {
    assert.equal(uiMermaidSourceIssue(source), issue, String(source).slice(0, 40));
  }
  const worked = countWork();
  for (const source of [`${'\n'.repeat(32_000)}x`, `<${' '.repeat(32_000)}x`]) {
    assert.equal(uiMermaidSourceIssue(source), null, JSON.stringify(source));
  }
  assert.ok(worked() < 500, 'white space is read at once');
  assert.equal(readUiMermaidSpec({ kind: 'mermaid', source: 'graph TD', more: 1 }), null);
  assert.deepEqual([utf8Bytes('aé漢😀'), utf8Bytes('\uD800')], [10, 4]);
});
