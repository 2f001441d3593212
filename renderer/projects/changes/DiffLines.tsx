import { memo, useRef, useState } from 'react';
import { useWords } from '../../words/useWords.ts';
import { changeWords } from './changeWords.ts';
import './DiffLines.css';
import { type DiffLine, partsOf } from './difference.ts';
import { useSight } from './useSight.ts';

/** Lines are all of one height and never wrap. */
const LINE_HEIGHT = 21;
const LINES_TOGETHER = 100;
const DRAWN_AHEAD = 1_200;

/** Lines of a file with their numbers, and what was changed in them. */
export const DiffLines = memo(({ hunks }: { hunks: readonly (readonly DiffLine[])[] }) => {
  const last = hunks.at(-1)?.at(-1);
  const highest = Math.max(last?.from ?? 0, last?.to ?? 0);
  return (
    <div
      className="DiffLines"
      data-numbered={highest > 0 || undefined}
      style={{ '--digits': Math.max(String(highest).length, 3) } as object}
    >
      <div>
        {hunks.map((lines, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they have nothing else, and keep their places.
          <div key={at} className="DiffLines-hunk">
            {piecesOf(lines).map((piece, one) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same.
              <Piece key={one} lines={piece} />
            ))}
          </div>
        ))}
      </div>
    </div>
  );
});

function piecesOf(lines: readonly DiffLine[]) {
  const pieces: (readonly DiffLine[])[] = [];
  for (let at = 0; at < lines.length; at += LINES_TOGETHER) pieces.push(lines.slice(at, at + LINES_TOGETHER));
  return pieces;
}

/** Drawn once it comes near: thousands of lines would hold the window up. */
function Piece({ lines }: { lines: readonly DiffLine[] }) {
  const place = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(false);
  useSight(place, isNear => isNear && setDrawn(true), DRAWN_AHEAD);
  return (
    <div ref={place} style={{ height: lines.length * LINE_HEIGHT }}>
      {/* biome-ignore lint/suspicious/noArrayIndexKey: the same. */}
      {isDrawn && lines.map((line, at) => <Line key={at} line={line} />)}
    </div>
  );
}

/** What it is to who only hears it. */
const TEXTS = { '+': 'ins', '-': 'del', ' ': 'span' } as const;

function Line({ line }: { line: DiffLine }) {
  const t = useWords(changeWords);
  const { is, from, to, isOpen } = line;
  const Text = TEXTS[is];
  return (
    <div data-is={is}>
      <i data-shows={from ?? ''} />
      <i data-shows={to ?? ''} />
      <u data-shows={is.replace('-', '−')} />
      <Text>
        {partsOf(line).map(({ text, isChanged }, at) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a line stand where they are.
          isChanged ? <mark key={at}>{text}</mark> : text,
        )}
        {isOpen && <small data-shows={t.noLineEnd} />}
      </Text>
    </div>
  );
}
