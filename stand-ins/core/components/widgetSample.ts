/** A small widget, as a model would write it: it counts, keeps its figure, and can ask for a message and a link. */
import type { Turn } from '../runs/script.ts';

const words = ({ chinese }: Pick<Turn, 'chinese'>) =>
  chinese
    ? { title: '倒计时', days: '天', more: '加一天', ask: '问问天气', link: '官网', prompt: '出发时天气如何？' }
    : {
        title: 'Countdown',
        days: 'days',
        more: 'One day more',
        ask: 'Ask about the weather',
        link: 'Website',
        prompt: 'What will the weather be like?',
      };

export const widgetTitle = (turn: Pick<Turn, 'chinese'>) => words(turn).title;

export function widgetPage(turn: Pick<Turn, 'chinese'>, componentId: string): string {
  const said = words(turn);
  return `<!doctype html>
<html><head><meta charset="utf-8"><title>${said.title}</title><style>
body { margin: 0; padding: var(--w-pad, 14px); background: var(--w-bg, #fff); color: var(--w-text, #222); font: 15px/1.6 var(--w-font, sans-serif) }
b { font-size: 40px; color: var(--w-accent, #0c6478) }
button { margin: 12px 8px 0 0; padding: 5px 12px; border: 1px solid var(--w-line, #ccc); border-radius: 6px; background: var(--w-surface, #eee); color: inherit; font: inherit }
</style></head><body>
<div><b id="days">14</b> ${said.days}</div>
<button id="more">${said.more}</button><button id="ask">${said.ask}</button><button id="link">${said.link}</button>
<script>
const about = { protocol: 'vesk-ui-sandbox/1', componentId: ${JSON.stringify(componentId)} };
const tell = message => parent.postMessage({ ...about, ...message }, '*');
const days = document.getElementById('days');
let count = 14;
const show = next => { days.textContent = count = next };
addEventListener('message', ({ source, data }) => {
  if (source !== parent) return;
  if (data.type === 'theme.apply') for (const [name, value] of Object.entries(data.tokens)) document.documentElement.style.setProperty(name, value);
  if (data.type === 'state.result' && data.ok && data.state) show(data.state.days);
});
document.getElementById('more').onclick = () => { show(count + 1); tell({ type: 'state.save', requestId: 'save', state: { days: count } }) };
document.getElementById('ask').onclick = () => tell({ type: 'prompt.send', text: ${JSON.stringify(said.prompt)} });
document.getElementById('link').onclick = () => tell({ type: 'link.open', url: 'https://example.com/weather' });
tell({ type: 'state.load', requestId: 'load' });
</script></body></html>
`;
}
