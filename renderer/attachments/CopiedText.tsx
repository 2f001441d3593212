import type { ReactNode } from 'react';
import { CodeBlock } from '../markdown/CodeBlock.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { readWrittenFile } from './state/writtenFiles.ts';

/** A text that was copied on a device for the answer, to be copied again. */
export default function CopiedText({ detail, otherwise }: { detail: unknown; otherwise: ReactNode }) {
  const { answer, refusal } = useAnswer(() => readWrittenFile(detail));
  if (refusal) return otherwise;
  return answer?.kind === 'text' && <CodeBlock code={answer.text} language="" />;
}
