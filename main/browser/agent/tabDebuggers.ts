/** The protocol connections of tabs. Several may hold one; it ends with the last of them. */
import { keepDrawn } from '../../shared/views/keepDrawn.ts';
import type { BrowserPage } from '../browserTab.ts';

export type TabDebugger = BrowserPage['debugger'];

export type TabDebuggers = ReturnType<typeof createTabDebuggers>;

export function createTabDebuggers() {
  /** What lets go, for each holder. */
  const held = new Map<string, { of: TabDebugger; holders: Map<string, () => void>; forget: () => void }>();

  return {
    /** Throws when nobody can attach. */
    hold(tabId: string, holder: string, { debugger: of }: Pick<BrowserPage, 'debugger'>): TabDebugger {
      let entry = held.get(tabId);
      if (entry?.of !== of || !of.isAttached()) {
        entry?.of.off('detach', entry.forget);
        const forget = () => void (held.get(tabId)?.of === of && held.delete(tabId));
        entry = { of, holders: new Map(), forget };
        entry.holders.set(holder, keepDrawn(of));
        of.once('detach', forget);
        held.set(tabId, entry);
      } else if (!entry.holders.has(holder)) entry.holders.set(holder, keepDrawn(of));
      return of;
    },
    drop(tabId: string, holder: string) {
      const entry = held.get(tabId);
      const letGo = entry?.holders.get(holder);
      if (!entry || !letGo) return;
      entry.holders.delete(holder);
      if (entry.holders.size === 0) {
        held.delete(tabId);
        entry.of.off('detach', entry.forget);
      }
      letGo();
    },
  };
}
