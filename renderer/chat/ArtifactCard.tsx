import { artifactWords } from '../artifacts/artifactWords.ts';
import { ResultCard } from '../artifacts/ResultCard.tsx';
import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { ExternalIcon, FileIcon, GlobeIcon, type Icon, ImageIcon, SoundIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { useOffers } from '../page/offered.ts';
import { openView } from '../page/openView.ts';
import type { ArtifactPartProps } from '../page/slots.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import type { ChatWords } from './state/lines.ts';
import { chats } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

type Kind = readonly [keyof ChatWords & `kind${string}`, Icon];
export const OTHER_KIND: Kind = ['kindOther', FileIcon];
export const ARTIFACT_KINDS: Readonly<Record<string, Kind>> = {
  document: ['kindDocument', FileIcon],
  presentation: ['kindPresentation', FileIcon],
  web_page: ['kindWebPage', GlobeIcon],
  image: ['kindImage', ImageIcon],
  audio: ['kindSound', SoundIcon],
  video: ['kindFilm', FileIcon],
};

/** What the reply brought. */
export function ArtifactCard(of: ArtifactPartProps) {
  const { t } = useSpeech();
  const words = useWords(artifactWords);
  const { artifactParts } = useOffers();
  const { chat, artifact } = of;
  const { artifactKind, versionNumber, files, repair, preview, series, factsPending } = artifact;
  const [kind, icon] = ARTIFACT_KINDS[artifactKind] ?? OTHER_KIND;
  // The work of several answers counts on.
  const version = series?.versionNumber ?? versionNumber;
  const editor = series?.editedBy?.veskName;
  const newest = useNewest(chat, series?.supersededBy?.artifactId);
  return (
    <ResultCard
      artifact={artifact}
      icon={icon}
      kind={t[kind]}
      facts={[
        version > 1 && t.version(version),
        files.length > 1 && t.files(files.length),
        editor && words.editedBy(editor),
      ]}
      notes={[
        repair?.status === 'pending' ? words.repairing : preview?.currentAttempt?.status === 'failed' && words.broken,
        factsPending && words.unconfirmed,
        series?.supersededBy && words.superseded,
      ]}
      look={artifactParts.map(({ id, Look }) => Look && <Look key={id} {...of} />)}
      end={artifactParts.map(({ id, Fact }) => Fact && <Fact key={id} {...of} />)}
      firstRows={
        newest && (
          <MenuItem icon={ExternalIcon} onClick={() => openView('artifact', newest)}>
            {words.showNewest}
          </MenuItem>
        )
      }
      lastRows={artifactParts.map(({ id, Rows }) => Rows && <Rows key={id} {...of} />)}
    />
  );
}

/** What the chat made of it last. The next one may have been followed too. */
function useNewest(chat: string, artifactId: string | undefined) {
  const newest = useStore(chats, all => {
    const made = all.get(chat)?.messages ?? [];
    const seen = new Set<string>();
    let found: (typeof made)[number]['assistantArtifact'];
    for (let next = artifactId; next !== undefined && !seen.has(next); next = found?.series?.supersededBy?.artifactId) {
      seen.add(next);
      found = made.findLast(({ assistantArtifact: one }) => one?.artifactId === next)?.assistantArtifact ?? found;
    }
    return found;
  });
  return newest && shownArtifactOf(newest);
}
