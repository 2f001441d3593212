import { Button } from '../design/Button.tsx';
import { PlusIcon, SearchIcon } from '../design/icons.tsx';
import { Row } from '../design/Rows.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { openView } from '../page/openView.ts';
import { isAddedApart } from '../page/useAnswer.ts';
import { type Spoken, useWords } from '../words/useWords.ts';
import {
  type Connector,
  openConnector,
  useConnectorSwitches,
  useConnectors,
  useThisComputer,
} from './catalog/catalog.ts';
import { connectorsWords } from './catalog/connectorsWords.ts';
import { isInTrouble, turnOf } from './catalog/turn.ts';
import './catalog/List.css';
import { Many } from './catalog/Many.tsx';
import { useIsOpen } from './catalog/openOne.ts';
import { placeOf } from './catalog/placeOf.ts';
import { iconOf, Tile } from './catalog/Tile.tsx';
import { ImportLine } from './importing/ImportLine.tsx';

export function ConnectorsCard() {
  const t = useWords(connectorsWords);
  const connectors = useConnectors();
  const switches = useConnectorSwitches();
  const more = (
    <>
      <Button kind="quiet" size="small" icon={SearchIcon} onClick={() => openView('find-connector')}>
        {t.findMore}
      </Button>
      <Button kind="quiet" size="small" icon={PlusIcon} onClick={() => openView('add-connector')}>
        {t.add}
      </Button>
    </>
  );
  return (
    <section>
      <header className="CatalogList-head">
        <h2>{t.connectors}</h2>
        {isAddedApart(connectors, connectors.answer?.list.length === 0) && more}
      </header>
      <Refused refusal={switches.refusal}>{t.notSwitched}</Refused>
      <Answered of={connectors} lines={4}>
        {({ list, hidden }) => (
          <>
            <Many list={list} none={t.none} action={more}>
              {connector => (
                <ConnectorRow
                  key={connector.entry?.endpointId ?? connector.serverId}
                  connector={connector}
                  isOn={connector.entry !== null && switches.isOn(connector.entry.endpointId)}
                  onSwitch={isOn => connector.entry && switches.turn(connector.entry.endpointId, isOn)}
                />
              )}
            </Many>
            {hidden > 0 && <p className="CatalogList-note">{t.hidden(hidden)}</p>}
            <ImportLine />
          </>
        )}
      </Answered>
    </section>
  );
}

interface RowProps {
  connector: Connector;
  isOn: boolean;
  onSwitch(isOn: boolean): void;
}

function ConnectorRow({ connector, isOn, onSwitch }: RowProps) {
  const t = useWords(connectorsWords);
  const thisComputer = useThisComputer();
  const { serverId, name, entry } = connector;
  const turn = turnOf(connector);
  const isOff = entry?.lifecycle === 'disabled';
  const isOpen = useIsOpen('connector', serverId);
  return (
    <Row
      mark={<Tile id={serverId} icon={iconOf(connector)} off={isOff} />}
      title={name}
      about={aboutOf(connector, t, thisComputer)}
      isTrouble={turn === 'signIn' || (!turn && !isOff && isInTrouble(connector))}
      end={turn && <span className="CatalogList-turn">{t.yourTurn}</span>}
      is={isOff ? 'off' : undefined}
      isShown={isOpen}
      onPress={() => openConnector(serverId)}
    >
      {!turn && entry && <Switch label={t.on(name)} checked={isOn} onChecked={onSwitch} />}
    </Row>
  );
}

const TURNS = { signIn: 'signInFirst', key: 'needsKey', choose: 'choose' } as const;

function aboutOf(connector: Connector, t: Spoken<typeof connectorsWords>, thisComputer: string | null): string {
  const turn = turnOf(connector);
  if (turn) return t[TURNS[turn]];
  if (connector.entry?.lifecycle === 'disabled') return t.off;
  if (isInTrouble(connector)) return t.noAnswer;
  const tools = connector.server?.grant?.tools.length;
  return [placeOf(connector, t, thisComputer), tools !== undefined && t.tools(tools)].filter(Boolean).join(' · ');
}
