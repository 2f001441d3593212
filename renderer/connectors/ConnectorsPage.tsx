import { useEffect } from 'react';
import { ConnectorsCard } from './ConnectorsCard.tsx';
import { lookAtConnectors } from './catalog/catalog.ts';

export function ConnectorsPage() {
  useEffect(() => void lookAtConnectors(), []);
  return <ConnectorsCard />;
}
