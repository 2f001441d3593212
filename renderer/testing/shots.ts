// node renderer/testing/shots.ts FOLDER [SCENE…] [--only=dark,zh,900] [--sheet]
// Takes pictures of the scenes in both themes, both languages and three widths, or those that `--only` names; `--sheet` puts those of a scene on one.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { faintTexts } from './faintTexts.ts';
import { openPages } from './pages.ts';
import { scenes } from './scenes.ts';

const [folder = 'shots', ...rest] = process.argv.slice(2);
const only =
  rest
    .find(one => one.startsWith('--only='))
    ?.slice(7)
    .split(',') ?? [];
const asSheet = rest.includes('--sheet');
const named = rest.filter(one => !one.startsWith('--'));
const wanted = Object.keys(scenes).filter(name => named.length === 0 || named.some(one => name.startsWith(one)));

const HEIGHT = 760;
const GAP = 8;
const among = <T extends string | number>(all: readonly T[]) => {
  const chosen = all.filter(one => only.includes(String(one)));
  return chosen.length > 0 ? chosen : all;
};
const widths = only.some(Number) ? only.filter(Number).map(Number) : [480, 900, 1400];
const variants = among(['light', 'dark'] as const).flatMap(theme =>
  among(['en', 'zh'] as const).flatMap(language => widths.map(width => ({ theme, language, width }))),
);

const pages = await openPages();

const SETTLES_WITHIN_MS = 8_000;
/** Waits until the words of the page stay the same and all are there: on a busy machine its parts come late. */
async function settled(page: Awaited<ReturnType<typeof pages.open>>) {
  let before = '';
  for (const end = Date.now() + SETTLES_WITHIN_MS; Date.now() < end; ) {
    await pause(250);
    const now = await page.evaluate(() => (document.querySelector('.Skeleton') ? '' : document.body.textContent));
    if (now && now === before) return;
    before = now;
  }
}

async function take(scene: string, variant: (typeof variants)[number]) {
  const page = await pages.open({ scene, height: HEIGHT, ...variant });
  const areFeaturesThere = () =>
    performance.getEntriesByType('resource').some(({ name }) => /\/features-[^/]+\.js$/.test(name));
  // Some scenes are about what never comes.
  await page.waitFor(areFeaturesThere).catch(() => {});
  await settled(page);
  for (const step of scenes[scene]!.steps ?? []) {
    if (!(await page.perform(step))) console.log(`  ${variant.width} px: nothing there for`, step);
  }
  await settled(page);
  const png = await page.screenshot();
  for (const complaint of new Set([...page.complaints, ...(await page.evaluate(faintTexts))])) {
    console.log(`  ${variant.theme} ${complaint}`);
  }
  await page.close();
  return png;
}

async function sheetOf(pictures: Buffer[]) {
  const width = widths.reduce((sum, one) => sum + one + GAP, 0);
  const height = (pictures.length / widths.length) * (HEIGHT + GAP);
  const page = await pages.openUrl('about:blank', { width, height });
  await page.evaluate(
    async (images, gap) => {
      document.body.style = `margin:0;display:flex;flex-wrap:wrap;gap:${gap}px;background:#888`;
      for (const data of images)
        document.body.append(Object.assign(new Image(), { src: `data:image/png;base64,${data}` }));
      await Promise.all([...document.images].map(image => image.decode()));
    },
    pictures.map(png => png.toString('base64')),
    GAP,
  );
  const sheet = await page.screenshot();
  await page.close();
  return sheet;
}

try {
  mkdirSync(folder, { recursive: true });
  for (const scene of wanted) {
    console.log(scene);
    const pictures = await Promise.all(variants.map(variant => take(scene, variant)));
    if (asSheet) writeFileSync(join(folder, `${scene}.png`), await sheetOf(pictures));
    else {
      variants.forEach(({ language, theme, width }, at) => {
        writeFileSync(join(folder, `${scene}-${language}-${theme}-${width}.png`), pictures[at]!);
      });
    }
  }
} finally {
  await pages.close();
}
