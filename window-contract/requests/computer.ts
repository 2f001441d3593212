/** A page that uses this computer itself, in a session that the person allowed. */
import { ifReads, list, optional, or, own, type Reader, record, to } from '../../shared/reading/read.ts';
import { int, like, number, object, oneOf, text } from '../../shared/reading/values.ts';
import { type Refusal, request } from './request.ts';

export interface ComputerWindow {
  pid: number;
  windowId: number;
  appName: string | null;
  bundleId: string | null;
  title: string | null;
  frontmost: boolean;
}
type Done = { ok: boolean } | Refusal;

/** What is read of an argument, each part with what is said of one that doesn't read. */
type Part = readonly [problem: string, read: Reader<object>];
type Whole<Parts> = Parts extends readonly [readonly [string, Reader<infer T>], ...infer More]
  ? T & Whole<More>
  : object;

/** Gives the first problem in place of the argument: it is told once it is clear that the page may ask at all. */
function act<const Parts extends readonly Part[]>(...parts: Parts) {
  return request<[args: Whole<Parts>], Done>()((value): Whole<Parts> | string => {
    const whole = {};
    for (const [problem, read] of parts) {
      const part = read(value);
      if (part === undefined) return problem;
      Object.assign(whole, part);
    }
    return whole as Whole<Parts>;
  });
}

const place = number(-100_000, 100_000);
const distance = number(-10_000, 10_000);
const MAX_ID = 2_147_483_647;
const modifier = oneOf(['command', 'cmd', 'shift', 'option', 'alt', 'control', 'ctrl', 'fn']);
/** Adds nothing to what the others read. */
const oneIsThere = (...names: string[]) =>
  to(object, args => (names.some(name => own(args, name) !== undefined) ? {} : undefined));
const noKey = 'key or keyCode required';
const noApp = 'pid or bundleId required';

export const computerRequests = {
  'computer:start-session': request<[args?: { purpose?: string }], { sessionId: string } | Refusal>()(
    or(record({ purpose: ifReads(text()) }), {}),
  ),
  'computer:stop-session': request<[sessionId: string], { stopped: boolean } | Refusal>()(or(text(512), '')),

  'computer:click': act(
    ['x / y must be finite numbers', record({ x: place, y: place })],
    ['unknown button', record({ button: optional(oneOf(['left', 'right', 'middle'])) })],
    ['clickCount must be 1–3', record({ clickCount: optional(int(1, 3)) })],
  ),
  'computer:type-text': act(['text must be 1–4000 characters', record({ text: text(4_000) })]),
  'computer:press-key': act(
    [noKey, record({})],
    ['key must be 1–32 characters', record({ key: optional(text(32)) })],
    ['keyCode must be 0–511', record({ keyCode: optional(int(0, 511)) })],
    [noKey, oneIsThere('key', 'keyCode')],
    ['unknown modifiers', record({ modifiers: optional(list(modifier, 4)) })],
  ),
  'computer:scroll': act([
    'x / y / deltaX / deltaY must be finite numbers',
    record({ x: place, y: place, deltaX: distance, deltaY: distance }),
  ]),
  'computer:focus-app': act(
    [noApp, record({})],
    ['pid must be a positive integer', record({ pid: optional(int(1, MAX_ID)) })],
    ['bundleId must be a reverse-DNS identifier', record({ bundleId: optional(like(/^[A-Za-z0-9.-]{1,255}$/)) })],
    [noApp, oneIsThere('pid', 'bundleId')],
  ),
  'computer:focus-window': act(['windowId must be a non-negative integer', record({ windowId: int(0, MAX_ID) })]),
  /** With what has to be hidden painted over. */
  'computer:capture-frame': request<
    [args?: { displayId?: number }],
    { ok: true; image: string; width: number; height: number; maskApplied: boolean } | Refusal
  >()(or(record({ displayId: ifReads(int()) }), {})),
  'computer:list-applications': request<
    [],
    { ok: true; applications: Pick<ComputerWindow, 'pid' | 'appName' | 'bundleId'>[] } | Refusal
  >()(),
  'computer:list-windows': request<[], { ok: true; windows: ComputerWindow[] } | Refusal>()(),
};
