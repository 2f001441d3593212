/**
 * Draws charts in a worker: one that computes without an end is stopped there, and nothing in a chart reaches the page, its
 * scripts or the network.
 */
import { libraryText } from './libraries.ts';

export interface ChartAsked {
  plan: Readonly<Record<string, unknown>>;
  /** In the place of the data that the plan only names. */
  rows: readonly object[] | null;
  config: object;
  /** As wide as the place where it is shown. */
  width: number;
}

/** A mark of the chart, and what it stands for. */
export interface ChartMark {
  x: number;
  y: number;
  width: number;
  height: number;
  words: string;
}
export interface DrawnChart {
  /** Of the picture, which holds all of it. */
  address: string;
  width: number;
  height: number;
  marks: ChartMark[];
}

/** So long may a chart take, once the libraries are there. */
const MOST_MS = 8_000;

/**
 * A plan can make rows by itself. The page would stand still while it reads a larger picture; ten thousand points need half
 * of it.
 */
const MOST = { marks: 2_000, letters: 6_000_000, side: 50_000 };

/** Runs in the worker, behind the libraries: it uses nothing of this module. */
function drawCharts(most: typeof MOST) {
  // biome-ignore lint/suspicious/noExplicitAny: the libraries have no types there.
  const scope = globalThis as any;
  // The length of words is measured with a canvas.
  scope.document = {
    createElement: (name: string) => (name === 'canvas' ? new OffscreenCanvas(1, 1) : null),
  };
  const never = () => Promise.reject(new Error('Charts load nothing.'));
  const loader = { load: never, sanitize: never, http: never, file: never };
  for (const way of ['fetch', 'XMLHttpRequest', 'WebSocket', 'EventSource', 'importScripts', 'indexedDB', 'caches']) {
    Object.defineProperty(scope, way, { value: undefined });
  }

  // biome-ignore lint/suspicious/noExplicitAny: the libraries have no types there.
  function marksIn(root: any, [left, top]: [number, number]): ChartMark[] {
    const found: ChartMark[] = [];
    // biome-ignore lint/suspicious/noExplicitAny: the libraries have no types there.
    const walk = (mark: any, x: number, y: number) => {
      for (const item of mark.items ?? []) {
        if (found.length >= most.marks) return;
        const isGroup = mark.marktype === 'group';
        if (isGroup) for (const inner of item.items ?? []) walk(inner, x + (item.x || 0), y + (item.y || 0));
        else if (mark.role === 'mark' && item.description && item.bounds) {
          const { x1, y1, x2, y2 } = item.bounds;
          found.push({ x: x + x1, y: y + y1, width: x2 - x1, height: y2 - y1, words: String(item.description) });
        }
      }
    };
    walk(root, left, top);
    return found;
  }

  async function draw({ plan, rows, config, width }: ChartAsked): Promise<DrawnChart> {
    const { vega, vegaLite, vegaInterpreter } = scope;
    const isSingle = !['facet', 'repeat', 'concat', 'hconcat', 'vconcat'].some(key => key in plan);
    const hasFacet = ['row', 'column', 'facet'].some(key => key in ((plan['encoding'] as object) ?? {}));
    const fits = isSingle && !hasFacet && typeof plan['width'] !== 'number';
    const whole = {
      ...(fits && { width, autosize: { type: 'fit-x', contains: 'padding' } }),
      ...plan,
      ...(rows && { data: { values: rows } }),
      ...(fits && { width }),
    };
    const quiet = { level: () => quiet, error: () => quiet, warn: () => quiet, info: () => quiet, debug: () => quiet };
    const { spec } = vegaLite.compile(whole, { config, logger: quiet });
    const view = new vega.View(vega.parse(spec, {}, { ast: true }), {
      renderer: 'none',
      expr: vegaInterpreter.expressionInterpreter,
      loader,
      logger: quiet,
    });
    const svg: string = await view.toSVG();
    const [, wide, high] = /\bwidth="([\d.]+)"[^>]*\bheight="([\d.]+)"/.exec(svg) ?? [];
    const size = { width: Number(wide), height: Number(high) };
    if (svg.length > most.letters || !(Math.max(size.width, size.height) <= most.side)) throw new Error('Too large.');
    const marks = marksIn(view.scenegraph().root, view.origin());
    view.finalize();
    // Nobody reads a picture's insides: its marks are told beside it.
    const bare = svg.replace(/ (?:role|aria-[a-z]+)="[^"]*"(?=[^<>]*>)/g, '');
    const address = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(bare)}`;
    return { address, ...size, marks };
  }

  scope.onmessage = ({ data }: MessageEvent<ChartAsked>) =>
    draw(data).then(
      drawn => scope.postMessage({ drawn }),
      () => scope.postMessage({ drawn: null }),
    );
}

async function start(): Promise<Worker> {
  const texts = await Promise.all([libraryText('vega'), libraryText('vegaLite'), libraryText('vegaInterpreter')]);
  const source = [...texts, `(${drawCharts})(${JSON.stringify(MOST)});`].join('\n;\n');
  const address = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
  try {
    return new Worker(address);
  } finally {
    // The worker has read it by then.
    setTimeout(() => URL.revokeObjectURL(address), 10_000);
  }
}

let worker: Promise<Worker> | null = null;
function ready(): Promise<Worker> {
  if (worker) return worker;
  const started = start();
  worker = started;
  // The next chart tries again.
  started.catch(() => {
    if (worker === started) worker = null;
  });
  return started;
}
/** Gets all that charts need, while the first one is still being written. */
export const prepareCharts: () => Promise<unknown> = ready;

let last: Promise<unknown> = Promise.resolve();

async function drawNow(asked: ChartAsked): Promise<DrawnChart | 'late' | null> {
  const current = await ready();
  const answer = Promise.withResolvers<DrawnChart | 'late' | null>();
  const late = setTimeout(() => answer.resolve('late'), MOST_MS);
  let hasAnswered = false;
  current.onmessage = ({ data }: MessageEvent<{ drawn: DrawnChart | null }>) => {
    hasAnswered = true;
    answer.resolve(data.drawn);
  };
  current.onerror = () => answer.resolve(null);
  current.postMessage(asked);
  const drawn = await answer.promise;
  clearTimeout(late);
  if (!hasAnswered) {
    current.terminate();
    worker = null;
  }
  return drawn;
}

/**
 * One after the other. Null when the chart cannot be drawn, and `late` when it took too long, as on a busy computer; it rejects
 * when the libraries cannot be had.
 */
export function drawChart(asked: ChartAsked, isWanted: () => boolean = () => true): ReturnType<typeof drawNow> {
  const next = last.then(async () => (isWanted() ? drawNow(asked) : null));
  last = next.catch(() => {});
  return next;
}
