import { TOGGLES_PANE } from './toggleFocus.ts';

const OF_PANE = `.Pane, [data-toggles=${TOGGLES_PANE['data-toggles']}]`;
let wasAtPane = false;

/**
 * Whether the person last pressed or reached something of the pane. It may be gone since, as “Open again” is while a
 * terminal opens: what they type then is meant for the view that comes, be it a password, and for nobody else.
 */
export const isAtPane = (): boolean => wasAtPane;

for (const name of ['pointerdown', 'focusin'] as const) {
  const note = ({ target }: Event) => void (wasAtPane = target instanceof Element && target.closest(OF_PANE) !== null);
  addEventListener(name, note, true);
}
