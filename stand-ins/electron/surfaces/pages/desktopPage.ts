import type { OwnPage } from '../host.ts';
import { markup, ownPage } from './ownPage.ts';

/** What a person does to the desktop that they watch. Places are parts of the picture, from 0 to 1. */
export type DesktopWish =
  { look: true } | { click: { x: number; y: number; isRight: boolean } } | { key: string; modifiers: string[] };

/** Shows the played desktop, which the person can use by mouse and keyboard. `respond` answers each look with a picture. */
export const desktopPage = (respond: (wish: DesktopWish) => unknown): OwnPage =>
  ownPage({
    title: 'The desktop that VeskBrell uses',
    width: 1360,
    height: 460,
    body: markup`<img alt="The desktop" tabindex="0">`,
    data: null,
    respond: request => respond(request as DesktopWish),
    script: ({ request }) => {
      const picture = document.querySelector('img')!;
      document.body.style.margin = '0';
      document.body.style.padding = '0';
      picture.style.width = '100%';
      picture.style.display = 'block';
      picture.style.visibility = 'hidden';
      const look = async () => {
        const next = await request({ look: true });
        if (typeof next === 'string') picture.src = next;
        picture.style.visibility = picture.src ? 'visible' : 'hidden';
        setTimeout(look, 300);
      };
      void look();
      picture.onmousedown = event => {
        const { left, top, width, height } = picture.getBoundingClientRect();
        const at = { x: (event.clientX - left) / width, y: (event.clientY - top) / height };
        void request({ click: { ...at, isRight: event.button === 2 } });
        event.preventDefault();
        picture.focus();
      };
      picture.oncontextmenu = event => event.preventDefault();
      document.onkeydown = event => {
        const held = { shift: event.shiftKey, command: event.metaKey || event.ctrlKey, option: event.altKey };
        const modifiers = Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? [name] : []));
        void request({ key: event.key, modifiers });
        event.preventDefault();
      };
    },
  });
