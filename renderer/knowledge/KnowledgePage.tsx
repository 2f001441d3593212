import { PlacePage } from '../page/PlacePage.tsx';
import { useWords } from '../words/useWords.ts';
import { NamedAgents } from './Agents.tsx';
import './KnowledgePage.css';
import { knowledgeWords } from './knowledgeWords.ts';
import { Memories, WaitingMemories } from './Memories.tsx';
import { MemorySettings } from './MemorySettings.tsx';
import { Sources } from './Sources.tsx';
import { Vaults } from './Vaults.tsx';

/** What VeskBrell knows of the person, and where it reads. */
export default function KnowledgePage() {
  const t = useWords(knowledgeWords);
  return (
    <PlacePage title={t.knowledge}>
      <WaitingMemories />
      <Memories />
      <Vaults />
      <Sources />
      <NamedAgents />
      <MemorySettings />
    </PlacePage>
  );
}
