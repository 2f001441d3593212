/** Reads a map: what lies on it, where one looks at first, and the name of the map below. */
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { BASEMAP, COLUMN_KEY, UI_STYLE_TOKENS } from '../../../core-contracts/ui-components/values.ts';
import {
  either,
  ifReads,
  isRecord,
  type JsonRecord,
  list,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  refuse,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { int, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { jsonWithin, oneLine, primitive, trimmedText } from './forms.ts';

const limits = UI_COMPONENT_LIMITS;
const GEOJSON_DEPTH = 12;

/** Longitude first; a height may follow. */
const position: Reader<number[]> = where(
  list(number(), 3, 2),
  ([longitude = 0, latitude = 0]) => Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90,
);
const line = (min: number) => list(position, Number.POSITIVE_INFINITY, min);
const SHAPES = {
  Point: position,
  MultiPoint: line(0),
  LineString: line(2),
  MultiLineString: list(line(2)),
  Polygon: list(line(4)),
  MultiPolygon: list(list(line(4))),
} as const;
type ShapeType = keyof typeof SHAPES;
export type UiGeometry = { [Type in ShapeType]: { type: Type; coordinates: Read<(typeof SHAPES)[Type]> } }[ShapeType];
const shapes: ReadonlyMap<unknown, Reader<unknown>> = new Map(Object.entries(SHAPES));

export const geometryValid = (geometry: unknown): geometry is UiGeometry =>
  isRecord(geometry) && shapes.get(geometry.type)?.(geometry.coordinates) !== undefined;

const geometry: Reader<UiGeometry> = (value, issues) =>
  geometryValid(value) ? ({ type: value.type, coordinates: value.coordinates } as UiGeometry) : refuse(issues);

const featureId = either(text(128, 0), int());
const property = primitive(500);
const properties: Reader<Record<string, string | number | boolean | null>> = (value, issues) =>
  isRecord(value)
    ? (Object.fromEntries(
        Object.entries(value).filter(([, one]) => property(one) !== undefined),
      ) as JsonRecord as never)
    : refuse(issues);

const feature = record({
  type: is('Feature'),
  id: ifReads(featureId),
  geometry,
  properties: orNull(properties),
});
export type UiFeature = Read<typeof feature>;
const collection = where(
  record({ type: is('FeatureCollection'), features: list(feature, limits.geojsonFeatures) }),
  ({ features }) => jsonWithin({ features }, limits.geojsonBytes, GEOJSON_DEPTH),
);
export type UiFeatureCollection = Read<typeof collection>;
export const readUiFeatureCollection = (value: unknown): UiFeatureCollection | null => collection(value) ?? null;

const lngLat = where(list(number(), 2, 2), pair => position(pair) !== undefined);
const annotation = record({
  featureId: orNull(featureId),
  lngLat: orNull(lngLat),
  index: orNull(int(1, 99)),
  title: oneLine(limits.titleChars),
  detail: orNull(trimmedText(UI_COMPONENT_V11_READ_LIMITS.detailChars)),
  segment: orNull(oneLine(80)),
});
export type UiMapAnnotation = Read<typeof annotation>;

/** Each names one place: a feature that was read, or a position. */
export function readMapAnnotations(value: unknown, { features }: UiFeatureCollection): UiMapAnnotation[] {
  const ids = new Set<unknown>(features.flatMap(({ id }) => id ?? []));
  const placed: Reader<UiMapAnnotation> = sent =>
    isRecord(sent) && Object.hasOwn(sent, 'featureId') !== Object.hasOwn(sent, 'lngLat')
      ? where(annotation, read => (read.featureId === null ? read.lngLat !== null : ids.has(read.featureId)))(sent)
      : undefined;
  return readable(placed, { look: UI_COMPONENT_V11_READ_LIMITS.mapAnnotations })(value) ?? [];
}

const token = or(oneOf(UI_STYLE_TOKENS), 'accent' as const);
const bounds = where(
  list(number(), 4, 4),
  sides => position(sides.slice(0, 2)) !== undefined && position(sides.slice(2)) !== undefined,
);
const viewport: Reader<{ center: number[]; zoom: number; bounds: number[] | null }> = (value, issues) => {
  const read = record({ center: lngLat, zoom: number(0, 22) })(value, issues);
  if (!read || !isRecord(value)) return undefined;
  const box = Object.hasOwn(value, 'bounds') ? bounds(value.bounds) : null;
  return box === undefined ? refuse(issues) : { ...read, bounds: box };
};

const map = record({
  kind: is('map'),
  geojson: collection,
  annotations: ifReads((value: unknown) => value),
  style: record({
    fill: token,
    stroke: token,
    marker: token,
    /** The property whose value labels a feature. */
    labelProperty: orNull(like(COLUMN_KEY, 64)),
  }),
  viewport,
  /** The name of one of Core's maps, never an address. */
  basemap: like(BASEMAP),
  attribution: ifReads(where(oneLine(200), words => !/[<>]/.test(words))),
});
const mapSpec = to(map, ({ annotations: sent, ...read }) => {
  const annotations = readMapAnnotations(sent, read.geojson);
  return { ...read, ...(annotations.length > 0 && { annotations }) };
});
export type UiMapSpec = Read<typeof mapSpec>;
export const readMapSpec = (spec: unknown): UiMapSpec | null => mapSpec(spec) ?? null;
