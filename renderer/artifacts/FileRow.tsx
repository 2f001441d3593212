import { useState } from 'react';
import { artifactSourceReadable } from '../../window-contract/requests/coreReads.ts';
import { fileSize } from '../chat/state/figures.ts';
import { Button } from '../design/Button.tsx';
import { ChevronRightIcon, FileIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { CodeBlock } from '../markdown/CodeBlock.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import './FileRow.css';
import { save } from './saving.ts';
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

function Source({ artifact, file }: FileRowProps) {
  const t = useWords(artifactWords);
  const { artifactId, artifactVersionId } = artifact;
  const asked = useAnswer(() => api.assistantArtifact.readSource({ artifactId, artifactVersionId, ...file }));
  const [ending = ''] = /[^./]+$/.exec(file.filePath) ?? [];
  if (asked.refusal?.code === 'artifact_source_not_text') {
    const saveIt = (
      <Button size="small" onClick={() => void save(artifact)}>
        {t.save}
      </Button>
    );
    return (
      <Notice kind="warning" action={saveIt}>
        {t.notUnicode}
      </Notice>
    );
  }
  return <Answered of={asked}>{({ text }) => <CodeBlock code={text} language={ending} />}</Answered>;
}
