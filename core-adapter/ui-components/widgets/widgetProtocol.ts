/** What a widget in its frame and the page around it may say to each other. */
import { UI_WIDGET_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { UI_WIDGET_PROTOCOL } from '../../../core-contracts/ui-components/values.ts';
import { exact, type Read, to, variants, where } from '../../../shared/reading/read.ts';
import { is, text } from '../../../shared/reading/values.ts';
import { componentId } from '../specs/forms.ts';

export function uiWidgetLinkAllowed(url: unknown): url is string {
  if (typeof url !== 'string' || url.length < 9 || url.length > UI_WIDGET_LIMITS.linkChars) return false;
  if (!/^https:\/\/\S+$/.test(url) || /[\u0000-\u001f\u007f]/.test(url)) return false;
  const address = URL.parse(url);
  return address?.protocol === 'https:' && !address.username && !address.password && address.hostname !== '';
}

const from = { protocol: is(UI_WIDGET_PROTOCOL), componentId };
const message = variants('type', {
  'prompt.send': to(
    exact({ ...from, type: is('prompt.send'), text: text(UI_WIDGET_LIMITS.promptChars) }),
    ({ componentId, text }) =>
      text.trim() === '' ? undefined : { componentId, read: { kind: 'prompt' as const, text: text.trim() } },
  ),
  'link.open': to(
    exact({ ...from, type: is('link.open'), url: where(text(), uiWidgetLinkAllowed) }),
    ({ componentId, url }) => ({ componentId, read: { kind: 'link' as const, url } }),
  ),
});
export type UiWidgetMessage = Read<typeof message>['read'];

/** Only what the frame says in the name of its own component. */
export function readUiWidgetFrameMessage(data: unknown, id: string): UiWidgetMessage | null {
  const sent = message(data);
  return sent && sent.componentId === id ? sent.read : null;
}

const CHANNEL = '(?:25[0-5]|2[0-4]\\d|1\\d\\d|[1-9]?\\d)';
const FAMILY = `(?:"[A-Za-z0-9 -]{1,40}"|'[A-Za-z0-9 -]{1,40}'|[A-Za-z][A-Za-z0-9-]{0,39})`;
const AMOUNT = (digits: number) => `(?:0|[1-9]\\d{0,${digits - 1}})(?:\\.\\d{1,2})?`;
const CURVE = '-?\\d(?:\\.\\d{1,3})?';
export const UI_WIDGET_TOKEN_VALUE_PATTERNS = {
  color: new RegExp(`^rgb\\(${CHANNEL} ${CHANNEL} ${CHANNEL}(?: / (?:0|1|0?\\.\\d{1,3}))?\\)$`),
  font: new RegExp(`^${FAMILY}(?:, ?${FAMILY}){0,11}$`),
  px: new RegExp(`^${AMOUNT(3)}px$`),
  weight: /^[1-9]00$/,
  number: /^\d(?:\.\d{1,3})?$/,
  ms: new RegExp(`^${AMOUNT(5)}ms$`),
  easing: new RegExp(`^(?:linear|ease|ease-in|ease-out|ease-in-out|cubic-bezier\\(${CURVE}(?:, ?${CURVE}){3}\\))$`),
} as const;
type TokenKind = keyof typeof UI_WIDGET_TOKEN_VALUE_PATTERNS;

const tokens = (kind: TokenKind, names: string) => names.split(' ').map(name => [`--w-${name}`, kind] as const);
export const UI_WIDGET_TOKENS: ReadonlyMap<string, TokenKind> = new Map([
  ...tokens(
    'color',
    'bg surface surface-2 line text text-2 text-3 accent accent-fill on-accent focus ok warn bad info s1 s2 s3 s4 s5 s6',
  ),
  ...tokens('font', 'font mono'),
  ...tokens('px', 'fs-title fs-body fs-meta'),
  ...tokens('weight', 'fw-strong'),
  ...tokens('number', 'lh'),
  ...tokens('px', 'r-s r-m gap pad'),
  ...tokens('ms', 'dur'),
  ...tokens('easing', 'ease'),
]);
export const UI_WIDGET_TOKEN_NAMES: readonly string[] = [...UI_WIDGET_TOKENS.keys()];

export function uiWidgetTokenValueOk(name: string, value: unknown): value is string {
  const kind = UI_WIDGET_TOKENS.get(name);
  return kind !== undefined && typeof value === 'string' && UI_WIDGET_TOKEN_VALUE_PATTERNS[kind].test(value);
}

export interface UiWidgetTheme {
  mode: string;
  motion: string;
  contrast: string;
  tokens: Readonly<Record<string, unknown>>;
}
/** Tells a widget how the window looks. A value of another form is left out. */
export const buildUiWidgetThemeApply = (id: string, { mode, motion, contrast, tokens: given }: UiWidgetTheme) => ({
  protocol: UI_WIDGET_PROTOCOL,
  type: 'theme.apply' as const,
  componentId: id,
  mode,
  motion,
  contrast,
  tokens: Object.fromEntries(
    UI_WIDGET_TOKEN_NAMES.flatMap(name => (uiWidgetTokenValueOk(name, given[name]) ? [[name, given[name]]] : [])),
  ),
});

const MOST_FAMILIES = 12;
/** The families that a widget may name; null when none is left. */
export function uiWidgetFontStack(family: string): string | null {
  const names = family
    .split(',')
    .map(name => name.trim().replace(/^["']|["']$/g, ''))
    .filter(name => /^[A-Za-z0-9 -]{1,40}$/.test(name))
    .slice(0, MOST_FAMILIES)
    .map(name => (/^[A-Za-z][A-Za-z0-9-]*$/.test(name) ? name : `"${name}"`));
  const stack = names.join(', ');
  return UI_WIDGET_TOKEN_VALUE_PATTERNS.font.test(stack) ? stack : null;
}
