import { useState } from 'react';
import { artifactSourceReadable } from '../../window-contract/requests/coreReads.ts';
import { fileSize } from '../chat/state/figures.ts';
import { ChevronRightIcon, FileIcon } from '../design/icons.tsx';
import { CodeBlock } from '../markdown/CodeBlock.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useLanguage } from '../words/useWords.ts';
import './FileRow.css';
import type { ShownArtifact } from './shownArtifact.ts';

export interface FileRowProps {
  artifact: ShownArtifact;
  file: ShownArtifact['files'][number];
}

/** A file of a version. One that holds text opens to it, as it is written. */
export function FileRow({ artifact, file }: FileRowProps) {
  const language = useLanguage();
  const [isOpen, setOpen] = useState(false);
  const { filePath, byteLength } = file;
  const words = (
    <>
      <FileIcon />
      <span>{filePath}</span>
      <small>{fileSize(byteLength, { language })}</small>
    </>
  );
  if (!artifactSourceReadable(file)) {
    return (
      <li>
        <div className="FileRow">{words}</div>
      </li>
    );
  }
  return (
    <li>
      <button type="button" className="FileRow" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {words}
        <ChevronRightIcon size={14} />
      </button>
      {isOpen && (
        <div className="FileRow-source">
          <Source artifact={artifact} file={file} />
        </div>
      )}
    </li>
  );
}

function Source({ artifact: { artifactId, artifactVersionId }, file }: FileRowProps) {
  const asked = useAnswer(() => api.assistantArtifact.readSource({ artifactId, artifactVersionId, ...file }));
  const [ending = ''] = /[^./]+$/.exec(file.filePath) ?? [];
  return <Answered of={asked}>{({ text }) => <CodeBlock code={text} language={ending} />}</Answered>;
}
