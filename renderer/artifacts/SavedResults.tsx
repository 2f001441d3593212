import { useEffect, useState } from 'react';
import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { FolderIcon } from '../design/icons.tsx';
import { Nothing } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './SavedResults.css';
import { artifactWords } from './artifactWords.ts';
import { readResults, shelf } from './shelf.ts';

const NEWEST = 20;

/** Everything that the person has saved from answers, wherever it lies. */
export function SavedResults() {
  const t = useWords(artifactWords);
  const results = useStore(shelf, held => held.results);
  const [showsAll, setShowsAll] = useState(false);
  // Files may have been moved since.
  useEffect(() => void readResults(), []);
  if (!results) return null;
  const shown = showsAll ? results : results.slice(0, NEWEST);
  return (
    <Card title={t.results}>
      {results.length === 0 && <Nothing>{t.noResults}</Nothing>}
      {shown.map(one => (
        <Row key={one.id} result={one} />
      ))}
      {results.length > shown.length && (
        <Button kind="quiet" onClick={() => setShowsAll(true)}>
          {t.showAll(results.length)}
        </Button>
      )}
    </Card>
  );
}

function Row({ result }: { result: SavedResult }) {
  const t = useWords(artifactWords);
  const { id, fileName, displayPath, isThere, isPart, kind } = result;
  const opening = useAction(() => api.artifactNative.openSaved(id));
  // The person looks for the file, whatever has become of what stands in it.
  const revealing = useAction(() => api.artifactNative.revealSaved(id, true));
  const refusal = opening.refusal ?? revealing.refusal;
  const place = isPart ? t.partlySavedIn(displayPath) : displayPath;
  const about = refusal?.code === 'native_artifact_open_failed' ? t.noOpener : refusal || !isThere ? t.gone : place;
  return (
    <CardRow label={fileName} about={about}>
      {isThere && (
        <span className="SavedResults-actions">
          {kind !== 'folder' && (
            <Button size="small" busy={opening.isBusy} onClick={() => void opening.run()}>
              {t.open}
            </Button>
          )}
          <IconButton icon={FolderIcon} label={t.reveal} onClick={() => void revealing.run()} />
        </span>
      )}
    </CardRow>
  );
}
