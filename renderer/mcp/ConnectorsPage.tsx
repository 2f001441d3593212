import { useEffect } from 'react';
import { ConnectorsCard } from './ConnectorsCard.tsx';
import { connectorCatalog, lookAtConnectors } from './catalog/catalog.ts';
import { SkillsCard } from './skills/SkillsCard.tsx';
import { ToolsCard } from './tools/ToolsCard.tsx';

export function ConnectorsPage() {
  const { refusal } = connectorCatalog.use();
  useEffect(() => void lookAtConnectors(), []);
  return (
    <>
      {refusal?.status !== 404 && <ConnectorsCard />}
      <SkillsCard />
      <ToolsCard />
    </>
  );
}
