/** Reads a drawing, and counts what it draws: a kilobyte of references that point to each other can draw for minutes. */
import { exact, type Read, where } from '../../../shared/reading/read.ts';
import { is, text } from '../../../shared/reading/values.ts';
import { UI_SVG_G1_LIMITS, uiSvgIsCanonicalG1 } from './svgSanitizer.ts';

const MOST_DRAWN = 10_000;

interface Drawn {
  children: Drawn[];
  /** What it draws besides its own children, and how often. */
  draws: { id: string; times: number }[];
  /** Infinite while it is being counted: whoever comes by again is in a ring. */
  count: number | null;
}

const numbersIn = (value: string | undefined) => value?.match(/[\d.]+/g)?.length ?? 0;

/** The tree of a canonical drawing, in which every tag has one form. */
function treeOf(svg: string): { root: Drawn; byId: ReadonlyMap<string, Drawn> } {
  const root: Drawn = { children: [], draws: [], count: null };
  const byId = new Map<string, Drawn>();
  const open = [root];
  for (const [, isEnd, , attributes = '', isEmpty] of svg.matchAll(
    /<(\/?)([A-Za-z]+)((?: [^ =<>]+="[^"]*")*)(\/?)>/g,
  )) {
    if (isEnd) {
      open.pop();
      continue;
    }
    const values = new Map(
      [...attributes.matchAll(/ ([^ =]+)="([^"]*)"/g)].map(([, key = '', value = '']) => [key, value]),
    );
    // A marker stands at each point of its line.
    const points = Math.max(2, numbersIn(values.get('d')), numbersIn(values.get('points')));
    const draws = [...values].flatMap(([key, value]) => {
      const ids =
        key === 'href' ? [value.slice(1)] : [...value.matchAll(/url\(\s*#([\w.-]+)/gi)].map(([, id = '']) => id);
      return ids.map(id => ({ id, times: key.startsWith('marker') ? points : 1 }));
    });
    const drawn: Drawn = { children: [], draws, count: null };
    open.at(-1)?.children.push(drawn);
    const id = values.get('id');
    if (id && !byId.has(id)) byId.set(id, drawn);
    if (!isEmpty) open.push(drawn);
  }
  return { root, byId };
}

/** How many elements are drawn in the end; infinite for a ring. */
function uiSvgDrawnElements(svg: string): number {
  const { root, byId } = treeOf(svg);
  const countOf = (one: Drawn): number => {
    if (one.count !== null) return one.count;
    one.count = Number.POSITIVE_INFINITY;
    let count = 1;
    for (const child of one.children) count += countOf(child);
    for (const { id, times } of one.draws) {
      const target = byId.get(id);
      if (target) count += countOf(target) * times;
    }
    one.count = count;
    return count;
  };
  return countOf(root);
}

const svgSpec = exact({
  kind: is('svg'),
  svg: where(text(UI_SVG_G1_LIMITS.bytes), svg => uiSvgIsCanonicalG1(svg) && uiSvgDrawnElements(svg) <= MOST_DRAWN),
}); // assumed
export type UiSvgSpec = Read<typeof svgSpec>;
export const readSvgSpec = (spec: unknown): UiSvgSpec | null => svgSpec(spec) ?? null;
