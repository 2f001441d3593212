import type { OwnPage } from '../host.ts';
import { markup, ownPage } from './ownPage.ts';

/** Answers true when the notification itself was clicked. */
export function notificationPage({ title, body }: { title: string; body: string }): OwnPage {
  return ownPage({
    title,
    width: 360,
    height: 180,
    body: markup`<h1>${title}</h1><p>${body}</p>
<div class="buttons"><button>Close</button><button class="main">Open</button></div>`,
    data: null,
    script: ({ answer }) => {
      const [close, open] = document.querySelectorAll('button');
      close!.onclick = () => answer(false);
      open!.onclick = () => answer(true);
      document.onkeydown = event => {
        if (event.key === 'Escape') answer(false);
      };
    },
  });
}
