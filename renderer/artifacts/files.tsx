import { withoutTurning } from '../../core-contracts/artifacts/library.ts';
import { artifactSourceReadable } from '../../window-contract/requests/coreReads.ts';
import { Button } from '../design/Button.tsx';
import { FileIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { CodeBlock } from '../markdown/CodeBlock.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { fileSize } from '../words/figures.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import { save } from './saving.ts';
import type { ShownArtifact } from './shownArtifact.ts';

type File = ShownArtifact['files'][number];

/** All files of a version. Those that hold text open. */
export function FileList({ files, onFile }: { files: readonly File[]; onFile(path: string): void }) {
  const t = useWords(artifactWords);
  const language = useLanguage();
  return (
    <div className="ArtifactView-files">
      <Rows isWhole label={t.files}>
        {files.map(file => (
          <Row
            key={file.filePath}
            isThin
            icon={FileIcon}
            title={withoutTurning(file.filePath)}
            end={fileSize(file.byteLength, language)}
            {...(artifactSourceReadable(file) && { onPress: () => onFile(file.filePath) })}
          />
        ))}
      </Rows>
    </div>
  );
}

/** One that holds text, as it is written. */
export function FileSource({ artifact, file }: { artifact: ShownArtifact; file: File }) {
  const t = useWords(artifactWords);
  const { artifactId, artifactVersionId } = artifact;
  const asked = useAnswer(() => api.assistantArtifact.readSource({ artifactId, artifactVersionId, ...file }));
  const [ending = ''] = /[^./]+$/.exec(file.filePath) ?? [];
  const saveIt = (
    <Button size="small" onClick={() => void save(artifact)}>
      {t.save}
    </Button>
  );
  return (
    <div className="ArtifactView-files">
      {asked.refusal?.code === 'artifact_source_not_text' ? (
        <Notice kind="warning" action={saveIt}>
          {t.notUnicode}
        </Notice>
      ) : (
        <Answered of={asked}>{({ text }) => <CodeBlock code={text} language={ending} />}</Answered>
      )}
    </div>
  );
}
