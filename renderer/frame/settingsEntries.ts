import { useOffered } from '../page/offered.ts';
import type { SettingsEntry, SettingsGroup } from '../page/slots.ts';

const GROUPS: readonly (SettingsGroup | null)[] = [null, 'account', 'assistant', 'computer', 'help'];

/** The pages that are there, each group in the order in which the features offer them. */
export function useSettingsGroups() {
  const { settings, isWhole } = useOffered();
  const there = isWhole ? settings.filter(({ isThere }) => isThere?.() ?? true) : [];
  return GROUPS.map(group => ({ group, entries: there.filter(one => one.group === group) })).filter(
    ({ entries }) => entries.length > 0,
  );
}

/** One that is not there any more leads to the first. */
export function useSettingsEntry(id: string): SettingsEntry | undefined {
  const entries = useSettingsGroups().flatMap(one => one.entries);
  return entries.find(entry => entry.id === id) ?? entries[0];
}
