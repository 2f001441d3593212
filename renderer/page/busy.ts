/**
 * Whether a reload of the page would lose something. New pages wait until it would not, so this has to hold for every
 * feature: who has something that exists in this page alone says so here.
 */
import { isAnythingInUse } from '../design/covers.ts';
import { conversations } from '../state/stores.ts';
import { chosenText } from './chosenText.ts';

const TYPING_MS = 30_000;
type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const holders: (() => boolean)[] = [];
/** `losesOnReload(() => recording.get().phase !== 'idle')`, once for each thing. */
export const losesOnReload = (holds: () => boolean): void => void holders.push(holds);

/** Fields that somebody has written into. Those marked `data-kept` come back as they were. */
const written = new Set<Field>();
let lastWritten = Number.NEGATIVE_INFINITY;
/** For which the system's box is open: it would choose files for nobody. */
let choosing: HTMLInputElement | null = null;

export function watchWriting(page: Document): void {
  page.addEventListener(
    'input',
    ({ target }) => {
      lastWritten = performance.now();
      const isField = target instanceof Element && target.matches('input:not([type=search]), textarea, select');
      if (isField && !target.hasAttribute('data-kept')) written.add(target as Field);
    },
    true,
  );
  page.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
      choosing = target;
      for (const end of ['change', 'cancel'])
        target.addEventListener(end, () => void (choosing = null), { once: true });
    },
    true,
  );
}

function holdsWriting(): boolean {
  for (const field of written) if (!field.isConnected || field.value === '') written.delete(field);
  return written.size > 0 || performance.now() - lastWritten < TYPING_MS;
}

const isTextSelected = () => document.hasFocus() && chosenText() !== null;

export const isBusy = (): boolean =>
  conversations.get().running.size > 0 ||
  isAnythingInUse() ||
  holdsWriting() ||
  choosing !== null ||
  isTextSelected() ||
  holders.some(holds => holds());
