import type { ViewProps } from '../page/slots.ts';
import { useWords } from '../words/useWords.ts';
import { ArtifactActions } from './ArtifactActions.tsx';
import { ArtifactState, SavedElsewhere } from './ArtifactState.tsx';
import './ArtifactView.css';
import { artifactWords } from './artifactWords.ts';
import { FileRow } from './FileRow.tsx';
import { previewHostOf } from './previewHosts.ts';
import { shownArtifactOf } from './shownArtifact.ts';

/** Something that the assistant made: how it looks, where a preview can show that, and its files. */
export default function ArtifactView({ of, chat }: ViewProps) {
  const t = useWords(artifactWords);
  const artifact = shownArtifactOf(of);
  if (!artifact) return null;
  const host = previewHostOf(artifact);
  return (
    <div className="ArtifactView">
      {host && (
        <div className="ArtifactView-preview">
          <host.Body key={artifact.artifactId} artifact={artifact} chat={chat} />
        </div>
      )}
      <header>
        <h2>{artifact.title}</h2>
        <ArtifactActions artifact={artifact} />
        {chat !== null && <ArtifactState key={artifact.artifactVersionId} chat={chat} artifact={artifact} />}
        {!host && <p>{t.noPreview}</p>}
        <SavedElsewhere key={`saved ${artifact.artifactVersionId}`} artifact={artifact} />
      </header>
      <ul aria-label={t.files}>
        {artifact.files.map(file => (
          <FileRow key={`${artifact.artifactVersionId} ${file.filePath}`} artifact={artifact} file={file} />
        ))}
      </ul>
    </div>
  );
}
