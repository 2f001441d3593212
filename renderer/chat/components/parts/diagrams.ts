/** Draws diagrams with Core's library, in its strictest mode. What comes out is shown as a picture only. */
import { runLibrary } from './libraries.ts';
import { SERIES } from './series.ts';
import type { Colours } from './useColours.ts';

interface Mermaid {
  initialize(options: object): void;
  render(id: string, source: string): Promise<{ svg: string }>;
}
const mermaid = () => (globalThis as unknown as { mermaid: Mermaid }).mermaid;

let number = 0;
/** It has one set of options for all, so diagrams are drawn one after the other. */
let last: Promise<unknown> = Promise.resolve();

/** Slices and bars are told apart by their colours alone. */
function seriesColours(isDark: boolean) {
  const series = SERIES[isDark ? 'dark' : 'light'];
  return {
    ...Object.fromEntries(series.map((colour, at) => [`pie${at + 1}`, colour])),
    pieOpacity: '1',
    pieSectionTextColor: isDark ? '#1a1a1a' : '#ffffff',
    xyChart: { plotColorPalette: series.join(',') },
  };
}

async function drawNow(source: string, { isDark, text, line, soft, page, accent }: Colours): Promise<string | null> {
  await runLibrary('mermaid');
  const id = `diagram-${++number}`;
  mermaid().initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    suppressErrorRendering: true,
    maxTextSize: 32_768,
    maxEdges: 500,
    htmlLabels: false,
    flowchart: { htmlLabels: false },
    theme: 'base',
    fontFamily: 'sans-serif',
    // It would be as wide as the whole window otherwise, and too small to read.
    gantt: { useWidth: 720 },
    themeVariables: {
      darkMode: isDark,
      background: page,
      primaryColor: soft,
      primaryTextColor: text,
      primaryBorderColor: accent,
      lineColor: text,
      textColor: text,
      noteBkgColor: soft,
      noteTextColor: text,
      edgeLabelBackground: page,
      clusterBkg: page,
      clusterBorder: line,
      ...seriesColours(isDark),
    },
  });
  try {
    return (await mermaid().render(id, source)).svg;
  } catch {
    return null;
  } finally {
    // What it measured with stays behind after a failure.
    for (const left of [id, `d${id}`, `i${id}`]) document.getElementById(left)?.remove();
  }
}

/** Null when the source is no diagram; it rejects when the library cannot be had. */
export function drawDiagram(source: string, colours: Colours): Promise<string | null> {
  const next = last.then(() => drawNow(source, colours));
  last = next.catch(() => {});
  return next;
}
