import { type ReactNode, useEffect, useRef } from 'react';
import { browserShortcutOf } from '../../window-contract/browser/browserShortcuts.ts';
import { api, ask } from '../state/bridge.ts';
import { askForAddress } from './browserStore.ts';

export interface BrowserKeysProps {
  className: string;
  /** A page out of sight gets no keys. */
  isOn?: boolean;
  children: ReactNode;
}

/** All that is seen of the browser in this page. */
const places = new Set<Element>();
const isWithin = (target: EventTarget | null) => [...places].some(one => one.contains(target as Node | null));
/** What is pressed there leaves the focus in the message. Until something is written, the shortcuts mean the browser. */
let isPressed = false;
let isHere = false;

function look(focused: EventTarget | null = document.activeElement) {
  const now = isPressed || isWithin(focused);
  if (now !== isHere) void ask(api.inAppBrowser.setKeyboardScope(now));
  isHere = now;
}
function onKeyDown(event: KeyboardEvent) {
  const { key, code, metaKey: meta, ctrlKey: control, altKey: alt, shiftKey: shift } = event;
  const shortcut = browserShortcutOf({ key, code, meta, control, alt, shift }, api.platform);
  const isInSight = places.size > 0 && !document.querySelector('[role="dialog"]');
  // The main process does all others. The address lies in this page: what follows would be sent as a message.
  if (isInSight && shortcut?.action === 'focus_address') {
    event.preventDefault();
    askForAddress();
  } else if (isInSight && !isHere && shortcut?.action === 'new_tab') {
    event.preventDefault();
    void ask(api.inAppBrowser.openTab());
  } else if (!(meta || control || shift || alt)) {
    isPressed = false;
    look();
  }
}
addEventListener('keydown', onKeyDown);
addEventListener('focusin', ({ target }) => look(target));
addEventListener('focusout', ({ relatedTarget }) => look(relatedTarget));
addEventListener(
  'pointerdown',
  ({ target }) => {
    isPressed = isWithin(target);
    look();
  },
  true,
);
// Whoever reads a page may have the caret in the message meanwhile.
api.on('app:menuCommand', ({ command }) => {
  if (command !== 'writeOn') return;
  isPressed = places.size > 0;
  look();
});

/** The keys of the browser count while the person is here. */
export function BrowserKeys({ className, isOn = true, children }: BrowserKeysProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = place;
    if (!isOn || !current) return;
    places.add(current);
    look();
    // Gone with the pane, it would hold on to the keys.
    return () => {
      places.delete(current);
      isPressed &&= places.size > 0;
      look();
    };
  }, [isOn]);
  return (
    <div ref={place} className={className}>
      {children}
    </div>
  );
}
