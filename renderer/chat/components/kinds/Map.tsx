import { useEffect, useMemo, useRef, useState } from 'react';
import type { UiMapAnnotation, UiMapSpec } from '../../../../core-adapter/ui-components/specs/mapSpec.ts';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from '../parts/componentWords.ts';
import { MapAwayError, openLiveMap } from '../parts/liveMap.ts';
import { isArea, labelsOf, middleOf, onSheet, pathOf, pointsOf, type Sheet, sheetOf } from '../parts/mapDrawing.ts';
import { useColours } from '../parts/useColours.ts';
import { useWidth } from '../parts/useWidth.ts';
import './Map.css';
import type { BodyProps } from './SpecBody.tsx';

const RATIO = 16 / 9;
/** The place of an annotation, and its number. */
function placed(spec: UiMapSpec) {
  const features = new Map(spec.geojson.features.map(one => [one.id, one]));
  return (spec.annotations ?? []).map((one, at) => {
    const feature = one.featureId === null ? undefined : features.get(one.featureId);
    return { ...one, number: one.index ?? at + 1, at: one.lngLat ?? (feature ? middleOf(feature) : [0, 0]) };
  });
}
export type PlacedAnnotation = ReturnType<typeof placed>[number];

export function MapBody({ spec, envelope }: BodyProps<UiMapSpec>) {
  const t = useWords(componentWords);
  const place = useRef<HTMLDivElement>(null);
  const live = useRef<HTMLDivElement>(null);
  const width = useWidth(place);
  const colours = useColours();
  const annotations = useMemo(() => placed(spec), [spec]);
  const [chosen, setChosen] = useState(-1);
  const [isLive, setLive] = useState(false);
  const [tries, setTries] = useState(0);
  const map = useRef<Awaited<ReturnType<typeof openLiveMap>> | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks anew.
  useEffect(() => {
    const element = live.current;
    if (!element || width === 0) return;
    const gone = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const again = () => setTries(before => before + 1);
    // Without the library, its drawing surface or a connection the sheet stays.
    openLiveMap({ element, spec, annotations, colours, onChosen: setChosen, signal: gone.signal }).then(
      opened => {
        map.current = opened;
        setLive(opened !== null);
      },
      error => {
        if (gone.signal.aborted) return;
        setLive(false);
        addEventListener('online', again, { once: true, signal: gone.signal });
        if (error instanceof MapAwayError && error.retryMs !== null) timer = setTimeout(again, error.retryMs);
      },
    );
    return () => {
      gone.abort();
      clearTimeout(timer);
      map.current = null;
      setLive(false);
    };
  }, [spec, annotations, colours, width, tries]);

  const choose = (at: number) => {
    setChosen(at);
    map.current?.show(annotations[at]!.at);
  };
  return (
    <>
      <div ref={place} className="Map" style={{ aspectRatio: RATIO }}>
        {width > 0 && !isLive && (
          <MapSheet
            spec={spec}
            annotations={annotations}
            chosen={chosen}
            width={width}
            words={envelope?.fallbackText}
          />
        )}
        <div ref={live} className="Map-live" data-shown={isLive || undefined} />
      </div>
      {annotations.length > 0 && (
        <ol className="Map-annotations" aria-label={t.places}>
          {annotations.map((one, at) => (
            <li key={`${one.number} ${one.title}`}>
              <button type="button" aria-pressed={at === chosen} onClick={() => choose(at)}>
                <span className="Map-number">{one.number}</span>
                <AnnotationWords of={one} />
              </button>
            </li>
          ))}
        </ol>
      )}
      {spec.attribution && <p className="Component-note">{spec.attribution}</p>}
    </>
  );
}

const AnnotationWords = ({ of: { title, detail, segment } }: { of: UiMapAnnotation }) => (
  <span className="Map-words">
    <strong>{title}</strong>
    {segment && <span className="Map-segment">{segment}</span>}
    {detail && <span className="Map-detail">{detail}</span>}
  </span>
);

interface MapSheetProps {
  spec: UiMapSpec;
  annotations: readonly PlacedAnnotation[];
  chosen: number;
  width: number;
  words: string | undefined;
}

function MapSheet({ spec, annotations, chosen, width, words }: MapSheetProps) {
  const height = width / RATIO;
  const sheet = useMemo(() => sheetOf(spec, RATIO), [spec]);
  const at = placeOn(sheet, width);
  const { features } = spec.geojson;
  const { fill, stroke, marker } = spec.style;
  const labels = labelsOf(spec);
  return (
    <svg viewBox={`0 0 ${width} ${height}`} role="img" aria-label={words ?? ''}>
      <path className="Map-grid" d={gridOf(width, height)} />
      {features.map(({ geometry }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the features never change their order.
        <g key={index}>
          <path
            className="Map-shape"
            data-area={isArea(geometry) || undefined}
            data-fill={fill}
            data-stroke={stroke}
            d={pathOf(geometry, sheet, width)}
          />
          {pointsOf(geometry).map((point, number) => {
            const [x, y] = at(point);
            // biome-ignore lint/suspicious/noArrayIndexKey: the points never change their order.
            return <circle key={number} className="Map-point" data-fill={marker} cx={x} cy={y} r={5} />;
          })}
        </g>
      ))}
      {labels.map(({ words: label, at: place }, index) => {
        const [x, y] = at(place);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the labels never change their order.
          <text key={index} className="Map-label" x={x + 8} y={y + 4}>
            {label}
          </text>
        );
      })}
      {annotations.map((one, index) => {
        const [x, y] = at(one.at);
        return (
          <g key={`${one.number} ${one.title}`} className="Map-pin" data-chosen={index === chosen || undefined}>
            <circle cx={x} cy={y} r={11} />
            <text x={x} y={y + 4}>
              {one.number}
            </text>
          </g>
        );
      })}
    </svg>
  );
}

const gridOf = (width: number, height: number) =>
  Array.from(
    { length: 7 },
    (_, line) => `M${(width * (line + 1)) / 8} 0V${height}M0 ${(height * (line + 1)) / 8}H${width}`,
  ).join('');

const placeOn =
  ({ left, top, width }: Sheet, pixels: number) =>
  (position: readonly number[]): [number, number] => {
    const [x, y] = onSheet(position);
    return [((x - left) / width) * pixels, ((y - top) / width) * pixels];
  };
