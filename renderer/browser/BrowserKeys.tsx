import { type FocusEvent, type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { browserShortcutOf } from '../../window-contract/browser/browserShortcuts.ts';
import { api, ask } from '../state/bridge.ts';
import { askForAddress } from './browserStore.ts';

const tell = (isHere: boolean) => void ask(api.inAppBrowser.setKeyboardScope(isHere));

export interface BrowserKeysProps {
  className: string;
  /** A page out of sight gets no keys. */
  isOn?: boolean;
  children: ReactNode;
}

/** The keys of the browser count while the focus is here. */
export function BrowserKeys({ className, isOn = true, children }: BrowserKeysProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOn) return;
    if (place.current!.contains(document.activeElement)) tell(true);
    // Gone with the pane, it would hold on to the keys.
    return () => tell(false);
  }, [isOn]);
  const focus = {
    onFocus: () => isOn && tell(true),
    onBlur({ currentTarget, relatedTarget }: FocusEvent) {
      if (!currentTarget.contains(relatedTarget)) tell(false);
    },
    // The main process does all others. The address lies in this page.
    onKeyDown(event: KeyboardEvent) {
      const { key, metaKey: meta, ctrlKey: control, altKey: alt, shiftKey: shift } = event;
      const shortcut = browserShortcutOf({ key, meta, control, alt, shift }, api.platform);
      if (!isOn || shortcut?.action !== 'focus_address') return;
      event.preventDefault();
      askForAddress();
    },
  };
  return (
    <div ref={place} className={className} {...focus}>
      {children}
    </div>
  );
}
