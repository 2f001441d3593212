/**
 * All that the assistant's work ever runs in a page. Each function is sent as the text of the module that makes it and of those
 * it needs, so nothing of them may stand outside of their one function. What the model sends reaches them as arguments alone.
 */
import { LONG_NUMBER, PRICE } from './figures.ts';
import { makeAgreeing } from './page/agreeing.ts';
import { makeAnswering } from './page/answering.ts';
import { makeComparing } from './page/comparing.ts';
import { makeControls } from './page/controls.ts';
import { makeInspecting } from './page/inspecting.ts';
import { makeMemory } from './page/memory.ts';
import { makePressing } from './page/pressing.ts';
import { makeReading } from './page/reading.ts';
import { makeView } from './page/view.ts';
import { makeWriting } from './page/writing.ts';

/** What a module makes in the page. */
interface Made<Value> {
  name: string;
  /** The declarations that it needs there, its own last. */
  declared: readonly string[];
  /** For the compiler alone. */
  value?: Value;
}
const data = <Value>(value: Value): Made<Value> => ({ name: JSON.stringify(value), declared: [] });
function made<Parts extends unknown[], Value>(
  make: (...parts: Parts) => Value,
  ...parts: { [At in keyof Parts]: Made<Parts[At]> }
): Made<Value> {
  const name = `by_${make.name}`;
  const own = `const ${name} = kept.${name} ??= (${make})(${parts.map(part => part.name).join()});`;
  return { name, declared: [...new Set([...parts.flatMap(part => part.declared), own])] };
}
/** As the protocol calls it: on an element, or on the page's global object. What was made once stays there for the next call. */
const sent = <Functions>({ name, declared }: Made<Functions>, member: keyof Functions & string) =>
  `function (...given) { const kept = globalThis[Symbol.for('made by the application')] ??= {}; ${declared.join('\n')} return ${name}.${member}(this, ...given); }`;

const view = made(makeView);
const controls = made(makeControls);
const writing = made(makeWriting, controls);
const pressing = made(makePressing, controls);
const comparing = made(makeComparing, data(PRICE), data(LONG_NUMBER));
const agreeing = made(makeAgreeing, data(PRICE), data(LONG_NUMBER));
const reading = made(makeReading, controls, comparing, data(PRICE));
const memory = made(makeMemory, controls, comparing, agreeing, reading);
const answering = made(makeAnswering, data(PRICE));
const inspecting = made(makeInspecting, controls, reading, memory, answering, data(PRICE));

export const EXECUTOR_FIXED_FUNCTIONS = {
  readText: sent(view, 'readText'),
  innerBox: sent(view, 'innerBox'),
  scrollIntoCenter: sent(view, 'scrollIntoCenter'),
  scrollBack: sent(view, 'scrollBack'),
  viewSize: sent(view, 'viewSize'),
  scrollPage: sent(view, 'scrollPage'),
  inspect: sent(inspecting, 'inspect'),
  prepareType: sent(writing, 'prepareType'),
  heldText: sent(writing, 'heldText'),
  setValue: sent(writing, 'setValue'),
  selectOptions: sent(writing, 'selectOptions'),
  pressPlace: sent(pressing, 'pressPlace'),
  shownInstead: sent(pressing, 'shownInstead'),
  shownAround: sent(pressing, 'shownAround'),
  guardPress: sent(pressing, 'guardPress'),
  hasMissed: sent(pressing, 'hasMissed'),
  notePage: sent(memory, 'notePage'),
  noteWork: sent(memory, 'noteWork'),
  findAgain: sent(memory, 'findAgain'),
} as const;
