import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { Row, Rows } from '../design/Rows.tsx';
import { openView } from '../page/openView.ts';
import { useStore } from '../state/createStore.ts';
import { ARTIFACT_KINDS, OTHER_KIND } from './ArtifactCard.tsx';
import { chats } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

/** What this chat made, each in its newest version, the newest first. */
export function MadeRows({ chat }: { chat: string }) {
  const { t } = useSpeech();
  const messages = useStore(chats, all => all.get(chat)?.messages);
  const made = new Map(
    messages?.flatMap(({ assistantArtifact: one }) =>
      one && !one.series?.supersededBy ? [[one.artifactId, one] as const] : [],
    ),
  );
  if (made.size === 0) return null;
  return (
    <section>
      <h2>{t.fromChat}</h2>
      <Rows label={t.fromChat}>
        {[...made.values()].toReversed().map(artifact => {
          const [kind, icon] = ARTIFACT_KINDS[artifact.artifactKind] ?? OTHER_KIND;
          return (
            <Row
              key={artifact.artifactId}
              isThin
              icon={icon}
              title={artifact.title}
              end={t[kind]}
              onPress={() => openView('artifact', shownArtifactOf(artifact))}
            />
          );
        })}
      </Rows>
    </section>
  );
}
