/** The map that can be moved, drawn by Core's library over a map that Core serves. Nothing of it is kept. */
import type { UiMapSpec } from '../../../../core-adapter/ui-components/specs/mapSpec.ts';
import { uiTileSchemeUrl } from '../../../../core-contracts/ui-components/libraries.ts';
import { isRecord } from '../../../../shared/reading/read.ts';
import { libraryText, runLibrary } from './libraries.ts';
import { labelsOf } from './mapDrawing.ts';
import type { Colours } from './useColours.ts';

interface LiveMap {
  on(event: string, heard: (event: { error?: unknown }) => void): void;
  once(event: string, heard: () => void): void;
  flyTo(to: object): void;
  remove(): void;
  addControl(control: object, place: string): void;
}
interface MapLibre {
  Map: new (options: object) => LiveMap;
  Marker: new (options: object) => { setLngLat(at: readonly number[]): { addTo(map: LiveMap): void } };
  setWorkerUrl(address: string): void;
  addProtocol(
    name: string,
    load: (asked: { url: string; type?: string }, gone: AbortController) => Promise<{ data: unknown }>,
  ): void;
}
const library = () => (globalThis as unknown as { maplibregl: MapLibre }).maplibregl;

/** By this scheme the library asks us, and by no other does it get anything. */
const SCHEME = 'map-file';
const TILES = '/v2/ui-libs/tiles/';

/** Core gives no map now. */
export class MapAwayError extends Error {
  /** When it wants to be asked again; null where it doesn't say. */
  readonly retryMs: number | null;
  readonly status: number;
  constructor({ status, headers }: Response) {
    super(`The map can’t be had (${status}).`);
    this.status = status;
    const seconds = headers.get('retry-after');
    this.retryMs = seconds === null ? null : Math.max(1, Number(seconds)) * 1_000;
  }
}

async function fetchFile(path: string, signal: AbortSignal): Promise<Response> {
  const address = uiTileSchemeUrl(path);
  if (!address) throw new Error('There is no such file of a map.');
  const answer = await fetch(address, { signal });
  if (!answer.ok) throw new MapAwayError(answer);
  return answer;
}

let ready: Promise<void> | null = null;
async function prepare(): Promise<void> {
  const [worker] = await Promise.all([libraryText('mapLibreWorker'), runLibrary('mapLibre')]);
  library().setWorkerUrl(URL.createObjectURL(new Blob([worker], { type: 'text/javascript' })));
  library().addProtocol(SCHEME, async ({ url, type }, gone) => {
    const answer = await fetchFile(url.slice(`${SCHEME}://core`.length), gone.signal);
    return { data: type === 'json' ? await answer.json() : await answer.arrayBuffer() };
  });
}

/** The style with the addresses of its files led through us. What would be loaded from elsewhere is taken out. */
function ownAddresses(value: unknown): unknown {
  if (typeof value === 'string') {
    if (value.startsWith(TILES)) return `${SCHEME}://core${value}`;
    return /^[a-z][a-z0-9+.-]*:\/\/|^\/\//i.test(value) ? '' : value;
  }
  if (Array.isArray(value)) return value.map(ownAddresses);
  return isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([key, one]) => [key, ownAddresses(one)]))
    : value;
}

const TOKENS = {
  accent: 'accent',
  info: 'accent',
  success: 'good',
  warning: 'warning',
  danger: 'danger',
  neutral: 'text',
  muted: 'muted',
} as const;

function layersOf({ geojson, style }: UiMapSpec, colours: Colours) {
  const colour = (token: keyof typeof TOKENS) => colours[TOKENS[token]];
  return {
    sources: { shown: { type: 'geojson', data: geojson } },
    layers: [
      {
        id: 'areas',
        type: 'fill',
        source: 'shown',
        filter: ['==', ['geometry-type'], 'Polygon'],
        paint: { 'fill-color': colour(style.fill), 'fill-opacity': 0.25 },
      },
      {
        id: 'lines',
        type: 'line',
        source: 'shown',
        filter: ['!=', ['geometry-type'], 'Point'],
        paint: { 'line-color': colour(style.stroke), 'line-width': 2 },
      },
      {
        id: 'points',
        type: 'circle',
        source: 'shown',
        filter: ['==', ['geometry-type'], 'Point'],
        paint: {
          'circle-color': colour(style.marker),
          'circle-radius': 6,
          'circle-stroke-color': colours.page,
          'circle-stroke-width': 2,
        },
      },
    ],
  };
}

export interface LiveMapOptions {
  element: HTMLElement;
  spec: UiMapSpec;
  annotations: readonly { number: number; title: string; at: readonly number[] }[];
  colours: Colours;
  onChosen(annotation: number): void;
  signal: AbortSignal;
}

/** Null where there is no map below: then the places are shown on a plain sheet. */
export async function openLiveMap({ element, spec, annotations, colours, onChosen, signal }: LiveMapOptions) {
  const { basemap, viewport } = spec;
  if (basemap === 'none') return null;
  const [answer] = await Promise.all([fetchFile(`${TILES}${basemap}/style.json`, signal), (ready ??= prepare())]).catch(
    error => {
      ready = null;
      throw error;
    },
  );
  const style = ownAddresses(await answer.json()) as { sources: object; layers: object[] };
  if (signal.aborted) return null;
  const own = layersOf(spec, colours);
  const map = new (library().Map)({
    container: element,
    attributionControl: false,
    cooperativeGestures: true,
    maxZoom: 18,
    style: { ...style, sources: { ...style.sources, ...own.sources }, layers: [...style.layers, ...own.layers] },
    ...(viewport.bounds
      ? { bounds: viewport.bounds, fitBoundsOptions: { padding: 30 } }
      : { center: viewport.center, zoom: viewport.zoom }),
  });
  const remove = () => map.remove();
  signal.addEventListener('abort', remove, { once: true });
  for (const [at, { number, title, at: place }] of annotations.entries()) {
    const pin = Object.assign(document.createElement('button'), {
      type: 'button',
      className: 'Map-marker',
      textContent: String(number),
      title,
    });
    pin.addEventListener('click', () => onChosen(at));
    new (library().Marker)({ element: pin }).setLngLat(place).addTo(map);
  }
  for (const { words, at } of labelsOf(spec)) {
    const name = Object.assign(document.createElement('span'), { className: 'Map-name', textContent: words });
    new (library().Marker)({ element: name, anchor: 'left', offset: [14, 0] }).setLngLat(at).addTo(map);
  }
  const loaded = Promise.withResolvers<void>();
  map.once('load', loaded.resolve);
  // A piece that doesn't exist leaves a gap. Without one that can't be had there is no map.
  map.on('error', ({ error }) => error instanceof MapAwayError && error.status !== 404 && loaded.reject(error));
  signal.addEventListener('abort', () => loaded.resolve(), { once: true });
  await loaded.promise.catch(error => {
    signal.removeEventListener('abort', remove);
    remove();
    throw error;
  });
  return signal.aborted ? null : { show: (place: readonly number[]) => map.flyTo({ center: place, duration: 400 }) };
}
