/**
 * What `/browse` plays: a crossing is looked up and booked, and all that a page offers is pressed where pages move by themselves;
 * any other page is read, and the person signs in first.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { FERRY_HOST, MOVING_HOST } from '../../sites/names.ts';
import type { Runner } from '../runner.ts';
import { type ActionDone, BrowsingEnded, type BrowsingRun, browsingSteps, type TellStep } from './browserActions.ts';

/** The ref behind a name in a snapshot. */
const refOf = ({ text }: ActionDone, name: string) =>
  text
    .split('\n')
    .find(line => line.includes(`"${name}"`) && line.includes('[ref='))
    ?.match(/\[ref=(e\d+)\]/)?.[1];

const MAX_TRIES = 20;
/** Before each next step. The person sees meanwhile what is done, and may take the page. */
const THINKS_MS = 250;
/** Between a look and a press, as long as a model takes. */
const DECIDES_MS = 2_000;

/** Says what came of it, in the words of a reply. */
export async function browse(
  runner: Runner,
  run: BrowsingRun & { url: string; chinese: boolean },
  tellStep: TellStep,
): Promise<string> {
  const say = (en: string, zh: string) => (run.chinese ? zh : en);
  const step = browsingSteps(runner, run, tellStep);
  const act: typeof step = async (...asked) => {
    const done = await step(...asked);
    await pause(THINKS_MS);
    return done;
  };

  async function look(): Promise<ActionDone> {
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      const seen = await act('browser.snapshot', {}, say('Looking at the page', '查看页面'));
      if (seen) return seen;
    }
    throw new BrowsingEnded('The page was never there.');
  }
  /** Looks again where the person had the hand in between. */
  async function use(tool: string, name: string, label: string, more = {}) {
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      const ref = refOf(await look(), name);
      // The person may have done it themselves.
      if (!ref) return;
      if (await act(tool, { element: name, ref, ...more }, label)) return;
    }
  }

  /** What was pressed of all that the page offers, and what was something else by then. */
  async function pressAll() {
    const [pressed, left]: [string[], string[]] = [[], []];
    for (;;) {
      const offers = [...(await look()).text.matchAll(/- button "([^"]+)" \[ref=(e\d+)/g)];
      const next = offers.find(([, name]) => !pressed.includes(name!) && !left.includes(name!));
      if (!next) return { pressed, left };
      const [, element = '', ref = ''] = next;
      await pause(DECIDES_MS);
      const done = await act('browser.click', { element, ref }, say(`Pressing “${element}”`, `点击“${element}”`));
      (done ? pressed : left).push(element);
    }
  }

  try {
    const { hostname: host, pathname } = new URL(URL.canParse(run.url) ? run.url : `http://${FERRY_HOST}/`);
    await act('browser.navigate', { url: run.url }, say(`Opening ${host}`, `打开 ${host}`));
    if (host === MOVING_HOST && pathname !== '/') {
      const { pressed, left } = await pressAll();
      const others = left.map(name => `“${name}”`).join(', ');
      return say(
        `I pressed ${pressed.length} buttons.${others && ` These were something else by then: ${others}.`}`,
        `我点击了 ${pressed.length} 个按钮。${others && `这些当时已经变了：${others}。`}`,
      );
    }
    if (host !== FERRY_HOST || pathname !== '/') {
      await act('browser.scroll', { direction: 'down' }, say('Reading on', '继续往下看'));
      const { title, text } = await look();
      const words = text.split('\n').length;
      return say(
        `**${title || host}** is open beside this chat. I read ${words} lines of it.`,
        `**${title || host}** 已在旁边打开，我读了其中 ${words} 行。`,
      );
    }
    await use('browser.click', 'Choose 9:10', say('Choosing the 9:10 crossing', '选择 9:10 的船'));
    await use('browser.type', 'Name', say('Filling in the name', '填写姓名'), { text: 'Mia' });
    await use('browser.type', 'Message to the crew', say('Writing to the crew', '给船员留言'), {
      text: 'Two bicycles, no batteries',
    });
    await use('browser.click', 'Book the crossing', say('Sending the booking', '提交预订'));
    const { title } = await look();
    await act('browser.screenshot', {}, say('Keeping a picture of it', '保留一张截图'));
    return title?.startsWith('Booked')
      ? say('The crossing at **9:10** is booked, with two bicycles.', '已订好 **9:10** 的船，带两辆自行车。')
      : say('The booking is filled in. You can send it yourself.', '预订已填好，你可以自己提交。');
  } catch (error) {
    if (!(error instanceof BrowsingEnded)) throw error;
    return say(`I stopped in the browser. ${error.message}`, `我已停止使用浏览器。${error.message}`);
  }
}
