import { GlobeIcon, type Icon, TerminalIcon } from '../../design/icons.tsx';
import type { Connector } from './catalog.ts';

/** The same connector has the same colour everywhere. */
const tintOf = (id: string) => 1 + ([...id].reduce((sum, character) => sum + character.charCodeAt(0), 0) % 4);

export interface TileProps {
  id: string;
  icon: Icon;
  off?: boolean;
}
export const Tile = ({ id, icon: Icon, off = false }: TileProps) => (
  <span className="CatalogTile" data-tint={off ? undefined : tintOf(id)}>
    <Icon />
  </span>
);

export const iconOf = ({ entry, server }: Connector): Icon =>
  (entry?.config.transport ?? server?.transport) === 'stdio' ? TerminalIcon : GlobeIcon;
