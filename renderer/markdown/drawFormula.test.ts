import assert from 'node:assert/strict';
import test from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import { countWork } from '../../shared/testing/countWork.ts';
import { drawFormula } from './drawFormula.tsx';

test('a formula is drawn, and nothing in it loads, leads anywhere or has a name on the page', () => {
  assert.match(renderToStaticMarkup(drawFormula('$\\frac{1}{2}$', false)), /^<math><mfrac><mn>1<\/mn><mn>2<\/mn>/);
  assert.match(
    renderToStaticMarkup(drawFormula('\\[\\begin{align} a &= b \\end{align}\\]', true)),
    /^<math display="block"/,
  );
  for (const written of [
    '\\href{https://a.b}{x}',
    '\\url{https://a.b}',
    '\\includegraphics{https://a.b/c.png}',
    '\\class{Button}{x}',
    '\\id{root}{x}',
    '\\style{position:fixed}{x}',
    '\\unknown{x}',
    '{x',
  ]) {
    assert.equal(drawFormula(`$${written}$`, false), null, written);
  }
  const signs = renderToStaticMarkup(
    drawFormula('$\\color{white}{x} \\text{<img src=a onerror=b>} \\label{a}$', false),
  );
  assert.doesNotMatch(signs, /<img|white|#fff| id=/);
});

test('no formula takes long', () => {
  const worked = countWork();
  for (const written of [
    '{'.repeat(2_000),
    `${'\\frac{'.repeat(500)}x${'}{y}'.repeat(500)}`,
    `\\def\\a#1{#1#1}${'\\a{'.repeat(30)}x${'}'.repeat(30)}`,
    `\\begin{matrix}${'&'.repeat(3_900)}\\end{matrix}`,
    `\\ce{${'H2O->'.repeat(700)}}`,
  ]) {
    assert.equal(drawFormula(`$$${written}$$`, true), null, written.slice(0, 20));
  }
  // Some tenths of a second.
  assert.ok(worked() < 4_000);
});
