import { useEffect, useState } from 'react';
import type { UiMermaidSpec } from '../../../../core-adapter/ui-components/specs/mermaidSpec.ts';
import type { UiSvgSpec } from '../../../../core-adapter/ui-components/specs/svgSpec.ts';
import { Skeleton } from '../../../design/Skeleton.tsx';
import { DrawLater } from '../parts/DrawLater.tsx';
import { drawDiagram } from '../parts/diagrams.ts';
import { useColours } from '../parts/useColours.ts';
import { LEAST_SCALE } from '../parts/useWidth.ts';
import './Chart.css';
import type { BodyProps } from './SpecBody.tsx';

/** A drawing is only ever a picture: a document in the page might run something after all. */
function Picture({ svg, words, isPaper = false }: { svg: string; words: string; isPaper?: boolean }) {
  const whole = /^<svg[^>]* xmlns=/.test(svg) ? svg : svg.replace('<svg', '<svg xmlns="http://www.w3.org/2000/svg"');
  // One that says nothing of its size would take all the width that there is.
  const [, wide] = /^<svg[^>]* viewBox="[-\d.]+[ ,]+[-\d.]+[ ,]+([\d.]+)/.exec(svg) ?? [];
  const width = wide === undefined ? undefined : Math.ceil(Number(wide));
  return (
    <div className="Drawing">
      <img
        width={width}
        style={{ maxWidth: width && !isPaper ? `max(100%, ${Math.round(width * LEAST_SCALE)}px)` : undefined }}
        data-paper={isPaper || undefined}
        src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(whole)}`}
        alt={words}
        draggable={false}
      />
    </div>
  );
}

export function SvgBody({ spec: { svg }, envelope }: BodyProps<UiSvgSpec>) {
  // Its colours were chosen for a white sheet.
  return <Picture svg={svg} words={envelope?.fallbackText ?? ''} isPaper />;
}

export function MermaidBody({ spec: { source }, envelope, fallback }: BodyProps<UiMermaidSpec>) {
  const colours = useColours();
  const [drawn, setDrawn] = useState<{ svg: string } | 'failed' | 'away' | null>(null);
  const [tries, setTries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try draws anew.
  useEffect(() => {
    let isHere = true;
    drawDiagram(source, colours).then(
      svg => isHere && setDrawn(svg === null ? 'failed' : { svg }),
      () => isHere && setDrawn('away'),
    );
    return () => {
      isHere = false;
    };
  }, [source, colours, tries]);
  if (drawn === null) return <Skeleton height={200} />;
  if (typeof drawn === 'object') return <Picture svg={drawn.svg} words={envelope?.fallbackText ?? ''} />;
  return (
    <>
      {fallback}
      {drawn === 'away' && <DrawLater again={() => setTries(tries + 1)} />}
    </>
  );
}
