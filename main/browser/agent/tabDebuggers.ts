/** The protocol connections of tabs. Several may hold one; it ends with the last of them. */
import type { BrowserPage } from '../browserTab.ts';

export const EXECUTOR_CDP_VERSION = '1.3';

export type TabDebugger = BrowserPage['debugger'];

export type TabDebuggers = ReturnType<typeof createTabDebuggers>;

export function createTabDebuggers() {
  const held = new Map<string, { of: TabDebugger; holders: Set<string>; forget: () => void }>();

  function drop(tabId: string, holder: string) {
    const entry = held.get(tabId);
    if (!entry?.holders.delete(holder) || entry.holders.size > 0) return;
    held.delete(tabId);
    try {
      entry.of.off('detach', entry.forget);
      if (entry.of.isAttached()) entry.of.detach();
    } catch {
      // The page has gone, and its connection with it.
    }
  }

  return {
    /** Throws when nobody can attach. */
    hold(tabId: string, holder: string, { debugger: of }: Pick<BrowserPage, 'debugger'>): TabDebugger {
      const entry = held.get(tabId);
      if (entry && entry.of === of && of.isAttached()) {
        entry.holders.add(holder);
        return of;
      }
      const holders = new Set([...(entry?.of === of ? entry.holders : []), holder]);
      entry?.of.off('detach', entry.forget);
      if (!of.isAttached()) of.attach(EXECUTOR_CDP_VERSION);
      const forget = () => void (held.get(tabId)?.of === of && held.delete(tabId));
      of.once('detach', forget);
      held.set(tabId, { of, holders, forget });
      return of;
    },
    drop,
    isHeld: (tabId: string, holder: string) => held.get(tabId)?.holders.has(holder) ?? false,
  };
}
