import { useEffect, useRef } from 'react';
import { artifactSourceReadable } from '../../window-contract/requests/coreReads.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore, useStore } from '../state/createStore.ts';
import { firstLinesOf, type SheetLine } from './firstLines.ts';
import './ResultSheet.css';
import type { ShownArtifact } from './shownArtifact.ts';

/** By version. */
const sheets = createStore<Readonly<Record<string, readonly SheetLine[]>>>({});
/** Each is read once; one that did not come is asked for again when it is in sight again. */
const asked = new Set<string>();

async function read({ artifactId, artifactVersionId, files }: ShownArtifact) {
  const file = files.find(artifactSourceReadable);
  if (!file || asked.has(artifactVersionId)) return;
  asked.add(artifactVersionId);
  const answer = await ask(api.assistantArtifact.readSource({ artifactId, artifactVersionId, ...file }));
  if (isRefusal(answer)) asked.delete(artifactVersionId);
  else sheets.set(held => ({ ...held, [artifactVersionId]: firstLinesOf(answer.text, file.mimeType) }));
}

/** The first lines of a text, set small. They say nothing that isn't said in the text itself. */
export function ResultSheet({ artifact }: { artifact: ShownArtifact }) {
  const place = useRef<HTMLDivElement>(null);
  const lines = useStore(sheets, held => held[artifact.artifactVersionId]);
  const isRead = lines !== undefined;
  useEffect(() => {
    if (isRead) return;
    const sight = new IntersectionObserver(seen => {
      if (seen.some(({ isIntersecting }) => isIntersecting)) void read(artifact);
    });
    sight.observe(place.current!);
    return () => sight.disconnect();
  }, [isRead, artifact]);
  return (
    <div ref={place} className="ResultSheet" aria-hidden="true">
      {lines && lines.length > 0 && (
        <div className="ResultSheet-paper">
          <div>
            {lines.map(({ text, isHeading }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
              <p key={at} data-heading={isHeading || undefined}>
                {text}
              </p>
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
