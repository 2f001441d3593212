import { PlacePage } from '../page/PlacePage.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { NamedAgents } from './Agents.tsx';
import { ContactPreferences } from './agents/Contacts.tsx';
import './parts/Knowledge.css';
import { knowledgeWords } from './knowledgeWords.ts';
import { Memories, WaitingMemories } from './Memories.tsx';
import { MemorySettings } from './MemorySettings.tsx';
import { SourceSettings } from './SourceSettings.tsx';
import { Sources } from './Sources.tsx';
import { memories } from './stores.ts';
import { useNews } from './useNews.ts';
import { Vaults } from './Vaults.tsx';
import { WikiPages } from './wiki/WikiPages.tsx';

/** What VeskBrell knows of the person, and where it reads. */
export default function KnowledgePage() {
  const t = useWords(knowledgeWords);
  const news = useNews(useStore(memories, held => held.kept));
  return (
    <PlacePage title={t.knowledge}>
      <WaitingMemories />
      <Memories />
      <Vaults />
      <Sources />
      <WikiPages news={news} />
      <NamedAgents />
      <MemorySettings />
      <SourceSettings />
      <ContactPreferences />
    </PlacePage>
  );
}
