import type { Session } from '../chromium/connection.ts';
import { pressAccelerator } from './menu.ts';
import { openMenuBar } from './menuBar.ts';

const WORLD = 'stand-in keys';
const BINDING = 'standInKey';

type Phase = 'before' | 'after';

/**
 * The browser does not report what a person types into its own windows, so each page of the application does, from a
 * world that the page cannot reach. `before` hears every key as it comes. Keys that the page leaves alone go to the
 * application menu; F10 opens the small page with all menus.
 */
export async function watchPersonKeys(session: Session, before: (input: Electron.Input) => void = () => {}) {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== BINDING) return;
    const { phase, input } = JSON.parse(payload) as { phase: Phase; input: Electron.Input };
    if (phase === 'before') before(input);
    else if (!pressAccelerator(input) && input.type === 'keyDown' && input.key === 'F10') void openMenuBar();
  });
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD });
  await session.send('Page.enable');
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${reportKeys})(${JSON.stringify(BINDING)})`,
    worldName: WORLD,
    runImmediately: true,
  });
}

function reportKeys(binding: string) {
  const report = (window as unknown as Record<string, (text: string) => void>)[binding]!;
  const listen = (event: KeyboardEvent) => {
    // Only the browser's own events are a person's: a page can make others.
    if (!event.isTrusted) return;
    const { key, code, repeat, isComposing, shiftKey, ctrlKey, altKey, metaKey, location } = event;
    const held = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey };
    const input = {
      type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
      key,
      code,
      isAutoRepeat: repeat,
      isComposing,
      ...held,
      location,
      modifiers: Object.entries(held).flatMap(([name, on]) => (on ? name : [])),
    };
    const send = (phase: string) => report(JSON.stringify({ phase, input }));
    send('before');
    setTimeout(() => !event.defaultPrevented && send('after'));
  };
  window.addEventListener('keydown', listen, true);
  window.addEventListener('keyup', listen, true);
}
