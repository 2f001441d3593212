/** A map without a map below it: the places as they lie to each other, on a sheet of lines. */
import type { UiFeature, UiGeometry, UiMapSpec } from '../../../../core-adapter/ui-components/specs/mapSpec.ts';

type Position = readonly number[];

/** As maps of the web lay out the globe: the whole of it is one wide and one high. */
export function onSheet([longitude = 0, latitude = 0]: Position): [x: number, y: number] {
  const bounded = Math.max(-85, Math.min(85, latitude));
  const slope = Math.tan(Math.PI / 4 + (bounded * Math.PI) / 360);
  return [(longitude + 180) / 360, (1 - Math.log(slope) / Math.PI) / 2];
}

/** Every line of a shape, and whether it closes. */
function linesOf({ type, coordinates }: UiGeometry): Position[][] {
  if (type === 'LineString') return [coordinates];
  if (type === 'MultiLineString' || type === 'Polygon') return coordinates;
  return type === 'MultiPolygon' ? coordinates.flat() : [];
}
export const isArea = ({ type }: UiGeometry): boolean => type === 'Polygon' || type === 'MultiPolygon';
export function pointsOf({ type, coordinates }: UiGeometry): Position[] {
  if (type === 'Point') return [coordinates];
  return type === 'MultiPoint' ? coordinates : [];
}
const allPositions = (geometry: UiGeometry) => [...pointsOf(geometry), ...linesOf(geometry).flat()];

/** Where something about a feature stands. */
export function middleOf({ geometry }: Pick<UiFeature, 'geometry'>): Position {
  const all = allPositions(geometry);
  const mean = (axis: 0 | 1) => all.reduce((sum, one) => sum + one[axis]!, 0) / Math.max(1, all.length);
  return [mean(0), mean(1)];
}

export interface Sheet {
  /** In the coordinates of `onSheet`. */
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The part of the sheet to be shown, with some room around what lies on it. */
export function sheetOf({ geojson, viewport }: UiMapSpec, ratio: number): Sheet {
  const { bounds, center, zoom } = viewport;
  const corners = bounds
    ? [bounds.slice(0, 2), bounds.slice(2)]
    : geojson.features.flatMap(({ geometry }) => allPositions(geometry));
  const places = (corners.length > 0 ? corners : [center]).map(onSheet);
  let [left, right, top, bottom] = [1, 0, 1, 0];
  for (const [x, y] of places) {
    [left, right] = [Math.min(left, x), Math.max(right, x)];
    [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
  }
  const least = corners.length > 1 && right > left ? 1e-6 : 1 / 2 ** zoom;
  const width = Math.max((right - left) * 1.25, (bottom - top) * 1.25 * ratio, least);
  return { left: (left + right - width) / 2, top: (top + bottom - width / ratio) / 2, width, height: width / ratio };
}

/** The lines of a shape as a path on a sheet of this width. */
export function pathOf(geometry: UiGeometry, { left, top, width }: Sheet, pixels: number): string {
  const scale = pixels / width;
  const end = isArea(geometry) ? 'Z' : '';
  return linesOf(geometry)
    .map(line => {
      const points = line
        .map(onSheet)
        .map(([x, y]) => `${((x - left) * scale).toFixed(1)} ${((y - top) * scale).toFixed(1)}`);
      return `M${points.join('L')}${end}`;
    })
    .join('');
}

/** A coast of thousands of names could not be read. */
const MOST_LABELS = 60;

/** The names of features, where the map says which property holds them. */
export function labelsOf({ geojson, style: { labelProperty } }: UiMapSpec): { words: string; at: Position }[] {
  if (labelProperty === null) return [];
  const labels = geojson.features.flatMap(one => {
    const { properties } = one;
    const label = properties && Object.hasOwn(properties, labelProperty) ? properties[labelProperty] : null;
    return label === null || label === undefined ? [] : [{ words: String(label), at: middleOf(one) }];
  });
  return labels.slice(0, MOST_LABELS);
}
