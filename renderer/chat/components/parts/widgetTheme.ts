/** How the window looks, in the words of a widget. */
import {
  buildUiWidgetThemeApply,
  uiWidgetFontStack,
} from '../../../../core-adapter/ui-components/widgets/widgetProtocol.ts';
import { SERIES } from './series.ts';
import type { Colours } from './useColours.ts';

/** Pages write `rgb(1, 2, 3)`, widgets get `rgb(1 2 3)`. */
const plain = (colour: string) =>
  colour.replace(/^rgba?\((\d+), (\d+), (\d+)(?:, ([\d.]+))?\)$/, (_, red, green, blue, alpha) =>
    alpha ? `rgb(${red} ${green} ${blue} / ${alpha})` : `rgb(${red} ${green} ${blue})`,
  );
const fromHex = (hex: string) => `rgb(${[1, 3, 5].map(at => Number.parseInt(hex.slice(at, at + 2), 16)).join(' ')})`;

export function widgetTheme(componentId: string, colours: Colours) {
  const { text, muted, line, page, accent, soft, good, warning, danger, isDark } = colours;
  const style = getComputedStyle(document.body);
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  const isStark = matchMedia('(prefers-contrast: more)').matches;
  const colourTokens = {
    bg: page,
    surface: soft,
    'surface-2': soft,
    line,
    text,
    'text-2': muted,
    'text-3': muted,
    accent,
    focus: accent,
    'accent-fill': colours['accent-fill'],
    'on-accent': 'rgb(255 255 255)',
    ok: good,
    warn: warning,
    bad: danger,
    info: accent,
  };
  const series = SERIES[isDark ? 'dark' : 'light'].slice(0, 6).map((hex, at) => [`--w-s${at + 1}`, fromHex(hex)]);
  return buildUiWidgetThemeApply(componentId, {
    mode: isDark ? 'dark' : 'light',
    motion: isCalm ? 'reduced' : 'full',
    contrast: isStark ? 'more' : 'normal',
    tokens: {
      ...Object.fromEntries(Object.entries(colourTokens).map(([name, colour]) => [`--w-${name}`, plain(colour)])),
      ...Object.fromEntries(series),
      '--w-font': uiWidgetFontStack(style.fontFamily),
      '--w-mono': 'monospace',
      '--w-fs-title': '16px',
      '--w-fs-body': style.fontSize,
      '--w-fs-meta': '13px',
      '--w-fw-strong': '600',
      '--w-lh': '1.6',
      '--w-r-s': '6px',
      '--w-r-m': '10px',
      '--w-gap': '10px',
      '--w-pad': '14px',
      '--w-dur': isCalm ? '0ms' : '120ms',
      '--w-ease': 'ease',
    },
  });
}
