/** Components in replies: how late a large chart is, and what each piece of one that grows costs. */
import {
  applyUiComponentDeltaFrame,
  type UiComponentLiveDraft,
} from '../../core-adapter/ui-components/componentDrafts.ts';
import type { UiComponentDeltaFrame } from '../../core-adapter/ui-components/componentFrames.ts';
import type { Page } from '../../journeys/testing/page.ts';
import { say, wholeAnswer } from '../../journeys/testing/person.ts';
import { openQuickChats } from '../../journeys/testing/quickChats.ts';
import { differenceOf, withDifference } from '../../shared/difference.ts';
import { componentsWith } from '../../stand-ins/core/components/componentScript.ts';
import { step } from '../../stand-ins/core/runs/script.ts';

const ROUNDS = 9;
const LONGEST_MS = 20_000;
const ROWS = 2_000;
const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;

const plan = {
  data: { values: Array.from({ length: ROWS }, (_, at) => ({ x: at, y: (at * 7_919) % 1_000, by: `s${at % 4}` })) },
  mark: 'point',
  encoding: {
    x: { field: 'x', type: 'quantitative' },
    y: { field: 'y', type: 'quantitative' },
    color: { field: 'by', type: 'nominal' },
  },
};

/** From the moment when the answer has the chart until it is seen. */
async function shownAfter(page: Page): Promise<number> {
  return await page.evaluate(async longest => {
    const { times } = window as unknown as { times: Promise<number> };
    return await Promise.race([
      times,
      new Promise<never>((_, reject) => setTimeout(() => reject(new Error('No chart was drawn.')), longest)),
    ]);
  }, LONGEST_MS);
}

const watch = (page: Page, title: string) =>
  page.evaluate(title => {
    const done = Promise.withResolvers<number>();
    let begun = 0;
    const look = () => {
      // Charts above come into sight again while it is written.
      const figure = [...document.querySelectorAll('.Component[data-kind="chart"]')].find(
        one => one.querySelector('.Component-title')?.textContent === title,
      );
      if (figure && begun === 0) begun = performance.now();
      const image = figure?.querySelector<HTMLImageElement>('.Chart img');
      if (!image) return;
      observer.disconnect();
      void image.decode().then(() => done.resolve(performance.now() - begun));
    };
    const observer = new MutationObserver(look);
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
    Object.assign(window, { times: done.promise });
  }, title);

/** The library by itself, in the same page. */
const aloneAfter = (page: Page, spec: object) =>
  page.evaluate(async chart => {
    const scope = globalThis as unknown as {
      veskbrell: { uiLibs: { fetch(path: string): Promise<{ body: string }> } };
      vega: { View: new (...of: unknown[]) => { toSVG(): Promise<string> }; parse(...of: unknown[]): unknown };
      vegaLite: { compile(plan: object): { spec: object } };
      vegaInterpreter: { expressionInterpreter: unknown };
    };
    if (!Object.hasOwn(scope, 'vegaLite')) {
      const { body } = await scope.veskbrell.uiLibs.fetch('/v2/ui-libs/manifest.json');
      const files = (JSON.parse(body).libs as { files: { path: string }[] }[]).flatMap(({ files }) => files);
      for (const { path } of files.filter(one => one.path.includes('/vega'))) {
        const script = Object.assign(document.createElement('script'), {
          src: `vesk-ui-libs://core${path}`,
          crossOrigin: 'anonymous',
        });
        const loaded = new Promise(resolve => script.addEventListener('load', resolve));
        document.head.append(script);
        await loaded;
      }
    }
    const begun = performance.now();
    const view = new scope.vega.View(scope.vega.parse(scope.vegaLite.compile(chart).spec, {}, { ast: true }), {
      renderer: 'none',
      expr: scope.vegaInterpreter.expressionInterpreter,
    });
    const image = new Image();
    image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(await view.toSVG())}`;
    await image.decode();
    return performance.now() - begun;
  }, spec);

async function chartRatio(): Promise<number> {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  const ratios: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    core.runs.playNext(function* (turn) {
      for (const one of componentsWith({})({ ...turn, text: 'chart' })) {
        const shown = 'payload' in one ? one.payload['component'] : null;
        if (!shown || !('event' in one)) yield one;
        else
          yield step('turn.ui_component', 'component', 'completed', {
            ...one.payload,
            component: { ...shown, title: `Points ${round}`, spec: { kind: 'chart', vegaLite: plan } },
          });
      }
    });
    await watch(page, `Points ${round}`);
    await say(page, `Chart ${round}`);
    const ours = await shownAfter(page);
    await wholeAnswer(page);
    const alone = await aloneAfter(page, { ...plan, width: 700 });
    if (round > 0) ratios.push(ours / alone);
  }
  return median(ratios);
}

const PIECES = 200;

/** What a piece costs from the stream to the page, and how much of it the page is sent. */
function growth() {
  const draft = { component: 'table', attemptGeneration: 1, deltaSeq: 0, rows: [], groups: [], items: [] };
  const row = (at: number) => ({ day: `2026-05-${at % 30}`, place: `Place ${at}`, km: at * 1.5 });
  const costs: { ms: number[]; bytes: number[] } = { ms: Array(PIECES).fill(0), bytes: Array(PIECES).fill(0) };
  for (let round = 0; round < 100; round++) {
    let held = draft as unknown as UiComponentLiveDraft;
    let shown: unknown = [held];
    for (let at = 0; at < PIECES; at++) {
      const frame = { path: 'rows', index: at, value: row(at), deltaSeq: at + 1, attemptGeneration: 1 };
      const begun = performance.now();
      const next = applyUiComponentDeltaFrame(held, frame as unknown as UiComponentDeltaFrame);
      const sent = JSON.stringify(differenceOf([held], [next]));
      shown = withDifference(shown, JSON.parse(sent));
      costs.ms[at]! += performance.now() - begun;
      costs.bytes[at] = sent.length;
      held = next;
    }
  }
  const ratioOf = (values: number[]) => median(values.slice(-40)) / median(values.slice(20, 60));
  return { time: ratioOf(costs.ms), size: ratioOf(costs.bytes) };
}

export async function run() {
  // The first time warms up.
  growth();
  const { time, size } = growth();
  return [
    { name: `a chart of ${ROWS} rows is seen, against its library alone`, ratio: await chartRatio(), aim: 2 },
    { name: `a late piece of a growing table costs as much time as an early one`, ratio: time, aim: 1.5 },
    { name: `a late piece of a growing table sends as much as an early one`, ratio: size, aim: 1.1 },
  ];
}
