import type { OwnPage } from '../host.ts';
import type { DescribedItem } from '../menu.ts';
import { type Markup, markup, ownPage } from './ownPage.ts';

/** Answers the positions on the way to the clicked item. */
export function menuPage(items: DescribedItem[], title = 'Menu'): OwnPage {
  return ownPage({
    title,
    width: 320,
    height: Math.min(640, 70 + 33 * items.length),
    body: markup`<div class="list menu" role="menu">${items.map(item => row(item, []))}</div>`,
    data: null,
    script: menuScript,
  });
}

function row(item: DescribedItem, above: number[]): Markup {
  if (item.type === 'separator') return markup`<hr>`;
  const way = [...above, item.position];
  const { label, enabled, submenu, accelerator, checked } = item;
  const mark = submenu ? '▸' : checked ? '✓' : '';
  return markup`<button data-way="${way.join()}"${!enabled && markup` disabled`}${submenu && markup` aria-expanded="false"`}
  role="${checked === undefined ? 'menuitem' : 'menuitemcheckbox'}"${checked && markup` aria-checked="true"`}>
<span class="mark" aria-hidden="true">${mark}</span><span>${label}</span><span class="keys">${accelerator ?? ''}</span>
</button>${submenu && markup`<div class="inner" hidden>${submenu.map(inner => row(inner, way))}</div>`}`;
}

function menuScript({ answer }: { answer(value: unknown): void }) {
  const shown = () =>
    [...document.querySelectorAll<HTMLButtonElement>('.menu button:enabled')].filter(button => button.offsetParent);
  const unfold = (button: HTMLButtonElement, open: boolean) => {
    button.setAttribute('aria-expanded', String(open));
    (button.nextElementSibling as HTMLElement).hidden = !open;
    button.querySelector('.mark')!.textContent = open ? '▾' : '▸';
  };
  for (const button of document.querySelectorAll('button')) {
    button.onclick = () => {
      const expanded = button.getAttribute('aria-expanded');
      if (expanded === null) answer(button.dataset['way']!.split(',').map(Number));
      else unfold(button, expanded === 'false');
    };
  }
  document.onkeydown = event => {
    const buttons = shown();
    const current = document.activeElement as HTMLButtonElement;
    const at = buttons.indexOf(current);
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    if (step) buttons[(at + step + buttons.length) % buttons.length]?.focus();
    else if (event.key === 'ArrowRight' && current.ariaExpanded) unfold(current, true);
    else if (event.key === 'ArrowLeft' && current.ariaExpanded) unfold(current, false);
    else if (event.key === 'Escape') answer(null);
    else return;
    event.preventDefault();
  };
  shown()[0]?.focus();
}
