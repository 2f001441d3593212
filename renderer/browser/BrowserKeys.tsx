import { type FocusEvent, type ReactNode, useEffect, useRef } from 'react';
import { api, ask } from '../state/bridge.ts';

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
  };
  return (
    <div ref={place} className={className} {...focus}>
      {children}
    </div>
  );
}
