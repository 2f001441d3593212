import type { OwnPage } from '../host.ts';
import { markup, ownPage } from './ownPage.ts';

interface Box extends Electron.MessageBoxOptions {
  buttons: string[];
  cancelId: number;
}

export function messageBoxPage(box: Box): OwnPage {
  const { message, detail, buttons, defaultId = 0, cancelId, checkboxLabel, checkboxChecked } = box;
  const lines = `${message}\n${detail ?? ''}`.split('\n').reduce((sum, line) => sum + 1 + line.length / 60, 0);
  return ownPage({
    title: box.title || message,
    width: 480,
    height: Math.round(Math.min(640, 160 + lines * 22 + (checkboxLabel ? 30 : 0))),
    body: markup`<h1>${message}</h1>
${detail && markup`<p>${detail}</p>`}
${checkboxLabel && markup`<label><input type="checkbox"${checkboxChecked && markup` checked`}>${checkboxLabel}</label>`}
<div class="buttons">${buttons.map(
      (label, index) => markup`<button class="${index === defaultId ? 'main' : ''}">${label}</button>`,
    )}</div>`,
    data: { defaultId, cancelId },
    script: ({ data, answer }) => {
      const buttons = [...document.querySelectorAll('button')];
      const press = (button: number) => answer({ button, checked: document.querySelector('input')?.checked ?? false });
      for (const [index, button] of buttons.entries()) button.onclick = () => press(index);
      document.onkeydown = event => {
        if (event.key === 'Escape') press(data.cancelId);
      };
      buttons[data.defaultId]?.focus();
    },
  });
}

export function errorBoxPage(title: string, content: string): OwnPage {
  return messageBoxPage({ title, message: title, detail: content, buttons: ['OK'], cancelId: 0 });
}
