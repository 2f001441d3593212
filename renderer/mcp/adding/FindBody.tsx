import { useEffect, useRef, useState } from 'react';
import {
  type InstallFact,
  type KernelMcpDiscoveryState,
  kernelMcpDiscoveryStateOf,
  readKernelMcpInstallList,
} from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import {
  type KernelMcpRegistryEntry,
  readKernelMcpRegistryDetail,
  readKernelMcpRegistryPage,
  readKernelMcpRegistryStatus,
  readKernelMcpRegistrySyncResult,
} from '../../../core-adapter/mcp/registry.ts';
import { Button } from '../../design/Button.tsx';
import { ArrowLeftIcon, GlobeIcon, TerminalIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { SearchField } from '../../design/SearchField.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { useSearch } from '../../page/useSearch.ts';
import { isRefusal } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { askKernel, openConnector, readKernel, useConnectors } from '../catalog/catalog.ts';
import { Facts, type FactsProps } from '../catalog/Facts.tsx';
import { startInField } from '../catalog/startInField.ts';
import { NotAdded } from './AddBody.tsx';
import { addAndShow, isOldTransport } from './adding.ts';
import '../catalog/List.css';
import '../one/ConnectorBody.css';
import { Tile } from '../catalog/Tile.tsx';
import { findWords } from './findWords.ts';
import { Install } from './Install.tsx';

const VIEW = 'find-connector';
const NONE = { installs: [], unreadable: 0 };

/** The public directory of connectors. */
export function FindBody() {
  const t = useWords(findWords);
  const { typed, setTyped, query } = useSearch();
  const [open, setOpen] = useState<KernelMcpRegistryEntry | null>(null);
  const [renewed, setRenewed] = useState(0);
  const facts = useInstallFacts();
  return (
    <div className="ConnectorBody" ref={startInField}>
      {open ? (
        <Entry entry={open} facts={facts} onBack={() => setOpen(null)} />
      ) : (
        <>
          <SearchField label={t.search} value={typed} onValue={setTyped} />
          <p>
            <small>{t.unaudited}</small>
          </p>
          <Results key={`${renewed} ${query}`} query={query} facts={facts} onOpen={setOpen} />
          <Freshness onRenewed={() => setRenewed(renewed + 1)} />
        </>
      )}
    </div>
  );
}

/** What is installed already, by the connectors that are there and by Core's list of installations. */
function useInstallFacts(): readonly InstallFact[] {
  const connectors = useConnectors();
  const installs = useAnswer(() => readKernel(kernelMcpRegistryPaths.installs(), readKernelMcpInstallList));
  const isUnderWay = installs.answer?.installs.some(({ state }) => state === 'installing') ?? false;
  useLookAgain(installs, isUnderWay, 2_000);
  return (installs.answer ?? NONE).installs.map(install => {
    const found = connectors.answer?.list.find(({ serverId }) => serverId === install.serverId);
    return { install, hostBound: false, granted: Boolean(found?.server?.grant) };
  });
}

/** How old the directory is, and a way to have it renewed. */
function Freshness({ onRenewed }: { onRenewed(): void }) {
  const t = useWords(findWords);
  const language = useLanguage();
  const status = useAnswer(() => readKernel(kernelMcpRegistryPaths.status(), readKernelMcpRegistryStatus));
  const renewing = useAction(
    async () => {
      const told = await part(askKernel(kernelMcpRegistryPaths.sync(), 'POST', {}), it =>
        readKernelMcpRegistrySyncResult(it.payload),
      );
      return isRefusal(told) || told.ran ? told : { success: false as const, code: told.reason ?? 'not_run' };
    },
    async () => {
      const now = await status.again();
      return now && now.lastSuccessAt !== status.answer?.lastSuccessAt;
    },
  );
  async function renew() {
    if (!(await renewing.run())) return;
    void status.again();
    onRenewed();
  }
  if (!status.answer) return null;
  const { lastSuccessAt: at } = status.answer;
  const day = at && new Intl.DateTimeFormat(language, { dateStyle: 'medium' }).format(new Date(at));
  return (
    <>
      <Refused refusal={renewing.refusal}>{t.notRenewed}</Refused>
      <div className="ConnectorBody-line">
        <small>{day ? t.asOf(day) : t.notThere}</small>
        <Button size="small" kind="quiet" busy={renewing.isBusy} onClick={() => void renew()}>
          {t.renew}
        </Button>
      </div>
    </>
  );
}

interface ResultsProps {
  query: string;
  facts: readonly InstallFact[];
  onOpen(entry: KernelMcpRegistryEntry): void;
}

function Results({ query, facts, onOpen }: ResultsProps) {
  const t = useWords(findWords);
  const pageOf = (cursor: string | null) =>
    readKernel(kernelMcpRegistryPaths.servers({ q: query, cursor }), readKernelMcpRegistryPage);
  const first = useAnswer(() => pageOf(null), query);
  const [more, setMore] = useState<readonly KernelMcpRegistryEntry[]>([]);
  const [next, setNext] = useState<string | null | undefined>(undefined);
  const loading = useAction(pageOf);
  if (first.refusal?.status === 404) return <p>{t.off}</p>;
  return (
    <Answered of={first} lines={8}>
      {({ servers, nextCursor, unreadable }) => {
        const cursor = next === undefined ? nextCursor : next;
        const all = [...servers, ...more];
        return (
          <>
            {all.length === 0 && <Nothing>{t.noneFound}</Nothing>}
            {all.length > 0 && (
              <Rows>
                {all.map(entry => (
                  <Row
                    key={`${entry.name}@${entry.version}`}
                    mark={<Tile id={entry.name} icon={entry.packages.length > 0 ? TerminalIcon : GlobeIcon} />}
                    title={entry.title ?? entry.name}
                    about={entry.description ?? entry.namespace}
                    end={t[kernelMcpDiscoveryStateOf(entry, { installs: facts }).state]}
                    onPress={() => onOpen(entry)}
                  />
                ))}
              </Rows>
            )}
            {unreadable > 0 && <small>{t.hidden(unreadable)}</small>}
            <Refused refusal={loading.refusal}>{t.notLoaded}</Refused>
            {cursor !== null && (
              <Button
                busy={loading.isBusy}
                onClick={async () => {
                  const page = await loading.run(cursor);
                  if (!page) return;
                  // The directory may have moved on between two pages.
                  const known = new Set(all.map(({ name, version }) => `${name}@${version}`));
                  setMore([...more, ...page.servers.filter(one => !known.has(`${one.name}@${one.version}`))]);
                  setNext(page.nextCursor);
                }}
              >
                {t.more}
              </Button>
            )}
          </>
        );
      }}
    </Answered>
  );
}

interface EntryProps {
  entry: KernelMcpRegistryEntry;
  facts: readonly InstallFact[];
  onBack(): void;
}

const ADDABLE: readonly KernelMcpDiscoveryState[] = ['not_installed', 'outdated'];

function Entry({ entry: listed, facts, onBack }: EntryProps) {
  const t = useWords(findWords);
  // The list may tell less than there is to know.
  const whole = useAnswer(() =>
    readKernel(kernelMcpRegistryPaths.detail(listed.name, listed.version), readKernelMcpRegistryDetail),
  );
  const entry = whole.answer ?? listed;
  const status = useAnswer(() => readKernel(kernelMcpRegistryPaths.status(), readKernelMcpRegistryStatus));
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => top.current?.querySelector('button')?.focus(), []);
  const { state, installed } = kernelMcpDiscoveryStateOf(entry, { installs: facts });
  const { name, version, repository, installSupport, packages, remotes } = entry;
  const npm = packages.find(({ registryType }) => registryType === 'npm');
  const remote = remotes.find(({ transport }) => !isOldTransport(transport)) ?? remotes[0];
  const rows: FactsProps['rows'] = [
    [t.from, entry.namespace],
    [t.version, version],
    [t.source, repository?.url, 'page'],
  ];
  return (
    <>
      <div ref={top}>
        <Button kind="quiet" size="small" icon={ArrowLeftIcon} onClick={onBack}>
          {t.back}
        </Button>
      </div>
      <header>
        <Tile id={name} icon={packages.length > 0 ? TerminalIcon : GlobeIcon} />
        <div>
          <h2>{entry.title ?? name}</h2>
          <p>{name}</p>
        </div>
      </header>
      {entry.description && <p>{entry.description}</p>}
      <Facts rows={rows} />
      {!ADDABLE.includes(state) && <p>{t[state]}</p>}
      {installed?.serverId && <Button onClick={() => openConnector(installed.serverId ?? '')}>{t.open}</Button>}
      {ADDABLE.includes(state) && installSupport.kind === 'managed_npm' && status.answer?.managedInstall !== false && (
        <Install source={{ registry: { name, version } }} variables={npm?.envVars ?? []} from={VIEW} />
      )}
      {ADDABLE.includes(state) && installSupport.kind === 'remote_url' && remote && (
        <Remote name={entry.title ?? name} {...remote} />
      )}
    </>
  );
}

function Remote({ name, url, transport }: { name: string; url: string; transport: string }) {
  const t = useWords(findWords);
  const adding = useAction(() => addAndShow({ kind: 'web', name, address: url, transport }, VIEW));
  const there = useConnectors().answer?.list.find(({ entry, server }) => (entry?.config ?? server)?.url === url);
  if (there) {
    return (
      <>
        <p>{t.there}</p>
        <Button onClick={() => openConnector(there.serverId)}>{t.open}</Button>
      </>
    );
  }
  return (
    <div className="ConnectorBody-form">
      <p>
        {t.connectsTo} {new URL(url).host}
      </p>
      <NotAdded refusal={adding.refusal} />
      <Button kind="primary" busy={adding.isBusy} onClick={() => void adding.run()}>
        {t.add}
      </Button>
    </div>
  );
}
