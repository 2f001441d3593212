/** What a viewer elsewhere does with pointer and keyboard, as it reaches the browser that the viewer watches. */
import { exact, optional, type Read, type Reader, variants, where } from '../../shared/reading/read.ts';
import { int, is, like, number, oneOf, text } from '../../shared/reading/values.ts';
import { fraction } from './forms.ts';

/** Alt 1, Ctrl 2, Meta 4, Shift 8, as the debugging protocol adds them up. */
const modifiers = optional(int(0, 15));
const WHEEL_MAX = 10_000;
const delta = number(-WHEEL_MAX, WHEEL_MAX);
const written = (max: number): Reader<string> => where(text(max), value => !value.includes('\0'));

export const browserViewerInput = variants('kind', {
  pointer: exact({
    kind: is('pointer'),
    type: oneOf(['move', 'down', 'up']),
    x: fraction,
    y: fraction,
    button: optional(oneOf(['left', 'right', 'middle'])),
    clickCount: optional(int(1, 3)),
    modifiers,
  }),
  wheel: exact({ kind: is('wheel'), x: fraction, y: fraction, deltaX: delta, deltaY: delta, modifiers }),
  key: exact({
    kind: is('key'),
    type: oneOf(['down', 'up']),
    key: text(32),
    code: optional(like(/^[A-Za-z0-9]{1,32}$/)),
    modifiers,
  }),
  text: exact({ kind: is('text'), text: written(4_096) }),
  paste: exact({ kind: is('paste'), text: written(16_384) }),
});
export type BrowserViewerInput = Read<typeof browserViewerInput>;

/** How many events one batch of input may hold. */
export const BROWSER_VIEWER_INPUT_EVENTS = 64; // assumed
