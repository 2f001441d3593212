import { dropView, openHome, openView, panes, usePane } from '../../page/openView.ts';

/** One tab shows what was chosen last: who looks through a list does not collect tabs. */
export function openOne(kind: string, ref: string): void {
  const others = panes.of(openHome()).tabs.filter(tab => tab.kind === kind && tab.ref !== ref);
  openView(kind, ref);
  for (const other of others) dropView(kind, other.ref);
}

/** Whether the pane shows just this one. */
export function useIsOpen(kind: string, ref: string): boolean {
  const { isOpen, tabs, shown } = usePane();
  const tab = isOpen ? tabs[shown] : undefined;
  return tab?.kind === kind && tab.ref === ref;
}
