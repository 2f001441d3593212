import { memo, useMemo } from 'react';
import { laterModule, useLaterModule } from '../state/later.ts';

/** Comes with the first formula, and before it is drawn also its font: nothing is shown in another one first. */
const drawing = laterModule(async () => {
  try {
    const loaded = await import('./drawFormula.tsx');
    await loaded.font();
    return loaded;
  } catch {
    return { drawFormula: () => null };
  }
});

/** Asked while a text grows, so that all is there before the formula is whole. */
export const expectFormulas = (text: string): void => {
  if (!drawing.loaded && ['$', '\\(', '\\['].some(sign => text.includes(sign))) void drawing.load();
};

export interface FormulaProps {
  /** With the signs around it. */
  written: string;
  isLine: boolean;
}

/** In a sentence, it may be wider than the line, and then it scrolls. */
const LONG = 60;

export const Formula = memo(({ written, isLine }: FormulaProps) => {
  const pen = useLaterModule(drawing);
  const drawn = useMemo(() => pen?.drawFormula(written, isLine), [pen, written, isLine]);
  if (drawn === null) return <span className="Formula-unknown">{written}</span>;
  return (
    <span
      className="Formula"
      data-line={isLine || undefined}
      data-long={(!isLine && written.length > LONG) || undefined}
    >
      {drawn}
      <span className="Formula-written">{written}</span>
    </span>
  );
});
