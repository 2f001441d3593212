/** What each browser tool takes, and what the model reads of it. */
import {
  exact,
  isRecord,
  list,
  optional,
  type Read,
  type Reader,
  reasons,
  rules,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, int, like, number, oneOf, text } from '../../shared/reading/values.ts';
import {
  IN_APP_BROWSER_OUT_OF_BOUNDS,
  IN_APP_BROWSER_TAB_ID,
  IN_APP_BROWSER_TARGET_REF,
} from '../run-step-facts/browser/browserAction.ts';
import { IN_APP_BROWSER_V1_LIMITS } from './actionRecords.ts';
import { webAddress } from './forms.ts';

const limits = IN_APP_BROWSER_V1_LIMITS;

const common = {
  tabId: optional(like(IN_APP_BROWSER_TAB_ID)),
  risk: optional(oneOf(['none', ...IN_APP_BROWSER_OUT_OF_BOUNDS])),
};
const element = text(200);
const ref = like(IN_APP_BROWSER_TARGET_REF);
const trimmed = (max: number): Reader<string> =>
  to(text(), value => {
    const inner = value.trim();
    return inner !== '' && inner.length <= max ? inner : undefined;
  });

const target = {
  element: optional(element),
  ref: optional(ref),
  x: optional(number(0, 1e5)),
  y: optional(number(0, 1e5)),
};
/** An element with its ref, or a point of the viewport in CSS pixels. */
const oneTarget = (
  { element, ref, x, y }: { element?: string; ref?: string; x?: number; y?: number },
  report: (message: string) => void,
) => {
  const byRef = element !== undefined && ref !== undefined;
  const byPoint = x !== undefined && y !== undefined;
  const given = [element, ref, x, y].filter(value => value !== undefined).length;
  if (given !== 2 || byRef === byPoint) report('Name one target: element with ref, or x with y.');
};

const nothing = exact(common);
const words = trimmed(limits.waitTextChars);
const key = where(
  text(limits.keyChars),
  value => /^[A-Za-z0-9+_ -]+$/.test(value) || ([...value].length === 1 && !/[\r\n\u2028\u2029]/.test(value)),
);

export const InAppBrowserToolArgumentsV1 = {
  'browser.navigate': exact({ ...common, url: webAddress }),
  'browser.back': nothing,
  'browser.forward': nothing,
  'browser.reload': nothing,
  'browser.snapshot': nothing,
  'browser.tabs': rules(
    exact({
      ...common,
      action: oneOf(['list', 'new', 'close', 'select']),
      index: optional(int(0, 63)),
      url: optional(webAddress),
    }),
    ({ action, index, tabId, url }, report) => {
      if (action === 'select' && index === undefined && tabId === undefined) {
        report('select names a tab (index or tabId).');
      }
      if (url !== undefined && action !== 'new') report('Only action new takes a url.');
    },
  ),
  'browser.screenshot': rules(
    exact({ ...common, element: optional(element), ref: optional(ref), fullPage: optional(bool) }),
    ({ element, ref }, report) => {
      if ((element === undefined) !== (ref === undefined)) report('element and ref go together.');
    },
  ),
  'browser.read': exact({ ...common, maxChars: optional(int(1_000, limits.readCharsMax)) }),
  'browser.click': rules(
    exact({
      ...common,
      ...target,
      button: optional(oneOf(['left', 'right', 'middle'])),
      doubleClick: optional(bool),
    }),
    oneTarget,
  ),
  'browser.hover': rules(exact({ ...common, ...target }), oneTarget),
  'browser.type': rules(
    exact({
      ...common,
      element,
      ref,
      text: text(limits.typeTextChars),
      submit: optional(bool),
      slowly: optional(bool),
    }),
    ({ text }, report) => {
      if (text.includes('\0')) report('No NUL characters.');
    },
  ),
  'browser.select_option': exact({
    ...common,
    element,
    ref,
    values: list(trimmed(limits.selectValueChars), limits.selectValues, 1),
  }),
  'browser.press_key': exact({ ...common, key }),
  'browser.scroll': rules(
    exact({
      ...common,
      direction: oneOf(['up', 'down', 'left', 'right']),
      amount: optional(int(1, 20)),
      element: optional(element),
      ref: optional(ref),
    }),
    ({ element, ref }, report) => {
      if (ref !== undefined && element === undefined) report('A ref comes with its element description.');
    },
  ),
  'browser.wait': rules(
    exact({
      ...common,
      time: optional(number(0.1, limits.waitSecondsMax)),
      text: optional(words),
      textGone: optional(words),
    }),
    ({ time, text, textGone }, report) => {
      if (time === undefined && text === undefined && textGone === undefined) {
        report('Wait for a time, a text or a text to disappear.');
      }
    },
  ),
};
export type InAppBrowserToolName = keyof typeof InAppBrowserToolArgumentsV1;
export type ArgumentsOfTool<Tool extends InAppBrowserToolName> = Read<(typeof InAppBrowserToolArgumentsV1)[Tool]>;

/** The arguments of a tool, or the first thing that is wrong with them. */
export function readToolArguments<Tool extends InAppBrowserToolName>(
  tool: Tool,
  value: unknown,
): { args: ArgumentsOfTool<Tool> } | { problem: string } {
  const read = InAppBrowserToolArgumentsV1[tool] as Reader<ArgumentsOfTool<Tool>>;
  const args = read(value);
  if (args !== undefined) return { args };
  const [first] = reasons(read, value);
  if (first?.message) return { problem: first.message };
  const at = first?.path.join('.') || first?.keys?.[0];
  return { problem: at && isRecord(value) ? `Invalid argument: ${at}.` : 'Invalid arguments.' };
}

const NOTE =
  "It acts in the in-app browser of VeskBrell on the user's computer (the user sees it and may take over at any time). Locate elements by the `ref` of the latest browser.snapshot; never type passwords, card numbers or one-time codes (refused — the user enters them).";

export const IN_APP_BROWSER_TOOL_DESCRIPTIONS_V1: Readonly<Record<InAppBrowserToolName, string>> = Object.freeze({
  'browser.navigate': `Open a URL in the current tab (public http(s) pages only). {"url":"https://example.com/"}. ${NOTE}`,
  'browser.back': "Go back in the current tab's history. {}",
  'browser.forward': "Go forward in the current tab's history. {}",
  'browser.reload': 'Reload the current tab. {}',
  'browser.tabs':
    'List, open, close or select tabs. {"action":"list"} | {"action":"new","url"?:"https://…"} | {"action":"close","index"?:1} | {"action":"select","index":0}.',
  'browser.snapshot':
    'Accessibility snapshot of the current page (roles, names and element refs to act on). Take one before clicking or typing. {}',
  'browser.screenshot':
    'Screenshot of the current tab (password fields are blacked out). {"fullPage"?:true} or one element {"element":"…","ref":"e12"}.',
  'browser.read':
    'The visible text of the current page (read by a fixed script; no code runs in the page). {"maxChars"?:20000}',
  'browser.click': `Click an element. {"element":"the Sign in button","ref":"e12","button"?:"left","doubleClick"?:false}. Submitting forms, paying, sending / publishing, downloading or uploading is asked to the user once (declare it: "risk":"submit_form" | "payment" | "publish" | "download" | "upload"). ${NOTE}`,
  'browser.type': `Type text into an editable element. {"element":"the search box","ref":"e7","text":"…","submit"?:false}. ${NOTE}`,
  'browser.select_option': 'Select option(s) in a dropdown. {"element":"…","ref":"e9","values":["…"]}',
  'browser.press_key': 'Press a key in the page ("Enter", "ArrowDown", "Escape", "a"). {"key":"Enter"}',
  'browser.scroll': 'Scroll the page or an element. {"direction":"down","amount"?:3,"element"?:"…","ref"?:"e3"}',
  'browser.hover': 'Hover over an element. {"element":"…","ref":"e4"}',
  'browser.wait':
    'Wait for a time (seconds, ≤ 30) or for a text to appear / disappear. {"time"?:2,"text"?:"…","textGone"?:"…"}',
});
