import { memo, useLayoutEffect, useRef } from 'react';
import { laterModule, useLaterModule } from '../state/later.ts';
import { CopyButton } from './CopyButton.tsx';
import './CodeBlock.css';
import { Groups } from './Groups.tsx';
import type { CodeLine, CodePart } from './highlight.ts';

/** The colours come a moment later, and only with the first piece of code that needs them. */
const highlighter = laterModule(() => import('./highlight.ts'));

// An empty line would have no height, and be lost when the code is selected and copied.
const codeLine = ({ parts }: CodeLine, at: number) => (
  <div key={at}>{parts.length > 0 ? parts.map(codePart) : <br />}</div>
);
const codePart = ({ text, kind }: CodePart, at: number) =>
  kind ? (
    <span key={at} data-kind={kind}>
      {text}
    </span>
  ) : (
    text
  );
const plainLine = (text: string, at: number) => <div key={at}>{text || <br />}</div>;

export interface CodeBlockProps {
  code: string;
  language: string;
  /** The line to which the reader is led, from 1. */
  line?: number | null;
}

/** Lines are all of one height and never wrap. */
const LINE_HEIGHT = 20;

function Mark({ line }: { line: number }) {
  const mark = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another line moves the mark, and the reader with it.
  useLayoutEffect(() => {
    // Newer browsers answer it with a promise, which is no clean-up.
    mark.current?.scrollIntoView({ block: 'center' });
  }, [line]);
  return <i ref={mark} className="CodeBlock-mark" style={{ top: (line - 1) * LINE_HEIGHT }} />;
}

/** Each part of a longer code would be an element: the page would stand still until all of them are made. */
const MOST_COLOURED = 4_000;
/** From here on only what is in sight is laid out. All of it can still be selected, found and read out. */
const LONG = 400;

const LINES_TOGETHER = 200;
/** Lines without colours, many in one piece of text. */
const ManyLines = memo(({ code }: { code: string }) => {
  const lines = code.split('\n');
  const longest = lines.reduce((held, line) => (line.length > held.length ? line : held), '');
  // Chinese letters are twice as wide.
  const width = longest.length + (longest.match(/[^\u0000-\u2e7f]/g)?.length ?? 0);
  const pieces: string[][] = [];
  for (let at = 0; at < lines.length; at += LINES_TOGETHER) pieces.push(lines.slice(at, at + LINES_TOGETHER));
  return (
    <div style={{ minWidth: `${width}ch` }}>
      {pieces.map((piece, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they have nothing else, and keep their places.
        <div key={at} className="CodeBlock-piece" style={{ containIntrinsicBlockSize: piece.length * LINE_HEIGHT }}>
          {`${piece.join('\n')}\n`}
        </div>
      ))}
    </div>
  );
});

export function CodeBlock({ code, language, line = null }: CodeBlockProps) {
  const before = useRef<readonly CodeLine[]>([]);
  const lines = code.split('\n');
  const isColoured = lines.length <= MOST_COLOURED;
  const loaded = useLaterModule(highlighter, language !== '' && isColoured);
  const rules = isColoured ? (loaded?.languageOf(language) ?? null) : null;
  if (loaded && rules) before.current = loaded.highlight(lines, rules, before.current);
  return (
    <div className="CodeBlock">
      <div className="CodeBlock-head">
        <span className="CodeBlock-language">{language}</span>
        <CopyButton text={() => code} />
      </div>
      {/* What has to be scrolled can be reached by keyboard: the browser sees to it, and to nothing else. */}
      <pre className="CodeBlock-code" data-long={lines.length > LONG || undefined}>
        <code>
          {line !== null && <Mark line={Math.min(line, lines.length)} />}
          {!isColoured ? (
            <ManyLines code={code} />
          ) : rules ? (
            <Groups items={before.current} render={codeLine} />
          ) : (
            <Groups items={lines} render={plainLine} />
          )}
        </code>
      </pre>
    </div>
  );
}
