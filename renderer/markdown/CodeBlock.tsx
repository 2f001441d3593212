import { useLayoutEffect, useRef } from 'react';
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

export function CodeBlock({ code, language, line = null }: CodeBlockProps) {
  const loaded = useLaterModule(highlighter, language !== '');
  const rules = loaded?.languageOf(language) ?? null;
  const before = useRef<readonly CodeLine[]>([]);
  const lines = code.split('\n');
  if (loaded && rules) before.current = loaded.highlight(lines, rules, before.current);
  return (
    <div className="CodeBlock">
      <div className="CodeBlock-head">
        <span className="CodeBlock-language">{language}</span>
        <CopyButton text={() => code} />
      </div>
      {/* What has to be scrolled can be reached by keyboard: the browser sees to it, and to nothing else. */}
      <pre className="CodeBlock-code">
        <code>
          {line !== null && <Mark line={Math.min(line, lines.length)} />}
          {rules ? <Groups items={before.current} render={codeLine} /> : <Groups items={lines} render={plainLine} />}
        </code>
      </pre>
    </div>
  );
}
