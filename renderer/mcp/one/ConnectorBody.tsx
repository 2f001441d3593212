import { useState } from 'react';
import { type KernelMcpInstall, readKernelMcpInstallList } from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import type { McpConfigListEntryV1 } from '../../../core-adapter/mcp/serverConfig.ts';
import { MCP_SOURCE_CHANGED, MCP_SOURCE_MISSING } from '../../../core-contracts/mcp/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import {
  type Connector,
  isOfAnotherComputer,
  keychainRefsOf,
  keysOf,
  projectOf,
  readKernel,
  removeConnector,
  tryConnector,
  useConnector,
  useConnectorSwitches,
  useConnectors,
  useThisComputer,
} from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import { Facts } from '../catalog/Facts.tsx';
import { placeOf } from '../catalog/placeOf.ts';
import { isInTrouble, lacksValue, turnOf } from '../catalog/turn.ts';
import '../catalog/List.css';
import { fileOf } from '../catalog/fileOf.ts';
import { iconOf, Tile } from '../catalog/Tile.tsx';
import { SignIn } from '../signing/SignIn.tsx';
import { signOutOf } from '../signing/signIns.ts';
import './ConnectorBody.css';
import { Keys } from './Keys.tsx';
import { Log } from './Log.tsx';
import { oneWords } from './oneWords.ts';
import { Prompts } from './Prompts.tsx';
import { Reach } from './Reach.tsx';
import { Tools } from './Tools.tsx';
import { WhyNot } from './WhyNot.tsx';

/** One connector: what it may do, its connection, what happened with it, and the way out. */
export function ConnectorBody({ of }: ViewProps) {
  const t = useWords(oneWords);
  const { answer } = useConnectors();
  const connector = useConnector(String(of));
  if (!connector) {
    return <div className="ConnectorBody">{answer ? <p>{t.gone}</p> : <Skeleton lines={4} />}</div>;
  }
  // Another one is another page: what was ticked or typed stays with its connector.
  return <One key={connector.serverId} connector={connector} />;
}

function One({ connector }: { connector: Connector }) {
  const { serverId, name, entry, server } = connector;
  const turn = turnOf(connector);
  // What is not there yet offers nothing.
  const isUnderWay = entry?.managedInstall?.state === 'installing';
  const address = server?.url ?? entry?.config.url;
  const { launch } = entry?.config ?? server ?? {};
  return (
    <div className="ConnectorBody">
      <header>
        <Tile id={serverId} icon={iconOf(connector)} />
        <div>
          <h2>{name}</h2>
          <p>{address && URL.canParse(address) ? new URL(address).host : onOneLine(launch?.command ?? '')}</p>
        </div>
      </header>
      <SignIn connector={connector} />
      {!turn && server?.grant && isInTrouble(connector) && <Trouble connector={connector} />}
      {entry?.managedInstall && <Installing install={entry.managedInstall} />}
      {entry && <Keys entry={entry} isMissing={ref => lacksValue(connector, ref)} />}
      {server && entry?.lifecycle !== 'disabled' && !isUnderWay && <Tools server={server} entry={entry} />}
      {entry && <Source entry={entry} />}
      <Connection connector={connector} />
      {server && <Prompts serverId={serverId} project={projectOf(entry)} />}
      {server && <Log serverId={serverId} project={projectOf(entry)} />}
      {entry && <End entry={entry} name={name} />}
    </div>
  );
}

/** An imported one is a copy: it doesn't follow the program that it came from. */
function Source({ entry: { sourceState, importedFromNodeId } }: { entry: McpConfigListEntryV1 }) {
  const t = useWords(oneWords);
  const isFromHere = useThisComputer() === importedFromNodeId;
  if (sourceState === MCP_SOURCE_MISSING) return <Notice>{t.sourceMissing}</Notice>;
  if (sourceState !== MCP_SOURCE_CHANGED) return null;
  const again = (
    <Button size="small" onClick={() => openView('import-connectors')}>
      {t.takeAgain}
    </Button>
  );
  return <Notice action={isFromHere && again}>{t.sourceChanged}</Notice>;
}

const LOOK_MS = 2_000;

/** Core installs it on the person's computer, which takes a while. */
function Installing({ install: { state, installId } }: { install: KernelMcpInstall }) {
  const t = useWords(oneWords);
  // Why it failed stands only in Core's list of installations.
  const installs = useAnswer(
    async () => (state === 'failed' ? readKernel(kernelMcpRegistryPaths.installs(), readKernelMcpInstallList) : null),
    state,
  );
  const failure = installs.answer?.installs.find(one => one.installId === installId)?.failure;
  useLookAgain(useConnectors(), state === 'installing', LOOK_MS);
  if (state === 'installing') return <Notice>{t.installing}</Notice>;
  return state === 'failed' ? (
    <Notice kind="error" code={failure?.code}>
      {t.notInstalled}
    </Notice>
  ) : null;
}

function Trouble({ connector: { serverId, server, entry } }: { connector: Connector }) {
  const one = useWords(oneWords);
  const common = useWords(commonWords);
  const thisComputer = useThisComputer();
  const starting = useAction(() => operationAnswer(api.localRunner.mcpSessionsReset(serverId)));
  const trying = useAction(tryConnector);
  const site = server?.executionSite;
  const again =
    site?.kind === 'runner'
      ? site.deviceId === thisComputer && (
          <Button size="small" busy={starting.isBusy} onClick={() => void starting.run()}>
            {one.again}
          </Button>
        )
      : entry && (
          <Button size="small" busy={trying.isBusy} onClick={() => void trying.run(entry)}>
            {common.retry}
          </Button>
        );
  return (
    <>
      {server?.state && (
        <WhyNot of={{ ...server.state.detail, status: server.state.status }} action={again}>
          {starting.answer && one.startedAgain}
        </WhyNot>
      )}
      <Refused refusal={starting.refusal}>{one.notAgain}</Refused>
      <Refused refusal={trying.refusal}>{one.notTried}</Refused>
    </>
  );
}

function Connection({ connector }: { connector: Connector }) {
  const t = useWords(oneWords);
  const common = useWords(connectorsWords);
  const thisComputer = useThisComputer();
  const switches = useConnectorSwitches();
  const { entry, server, name } = connector;
  const launch = entry?.config.launch ?? server?.launch;
  const managed = entry?.managedInstall;
  const { protocol, toolLoad } = server ?? {};
  const language = useLanguage();
  const project = projectOf(entry);
  const source = entry?.config.origin?.path;
  const wantsFolders = project !== null || source !== undefined;
  const folders = useAnswer(async () => (wantsFolders ? api.localRunner.listBindings() : []), wantsFolders);
  const folder = folders.answer?.find(({ projectId }) => projectId === project);
  const unsupported = (entry?.config ?? server)?.unsupportedFields ?? [];
  const rows: [string, string | null | undefined][] = [
    [t.runs, placeOf(connector, common, thisComputer)],
    [t.serves, project && (folder?.displayPath ?? t.oneProject)],
    [t.takenFrom, source && fileOf(source, folders.answer ?? [])],
    [t.address, entry?.config.url ?? server?.url],
    [t.program, launch && [launch.command, ...launch.args].join(' ')],
    [
      t.version,
      managed &&
        [managed.package.version, managed.latestVersion && t.newer(managed.latestVersion)].filter(Boolean).join(' · '),
    ],
    [t.protocol, protocol && [protocol.version, protocol.experimental && t.experimental].filter(Boolean).join(' · ')],
    [t.size, toolLoad?.estimatedTokens ? t.tokens(toolLoad.estimatedTokens.toLocaleString(language)) : null],
    [t.notSupported, unsupported.join(', ')],
    [t.leftOut, entry?.skippedCredentials.map(one => one.name).join(', ')],
    [t.mayAlso, entry?.config.riskProfile && t[entry.config.riskProfile]],
  ];
  return (
    <section>
      <h3>{t.connection}</h3>
      <Facts rows={rows} />
      {entry && (
        <div className="ConnectorBody-line">
          <span>{t.use}</span>
          <Switch
            label={common.on(name)}
            checked={switches.isOn(entry.endpointId)}
            onChecked={isOn => switches.turn(entry.endpointId, isOn)}
          />
        </div>
      )}
      <Refused refusal={switches.refusal}>{common.notSwitched}</Refused>
      {managed && entry && <Reach entry={entry} />}
    </section>
  );
}

function End({ entry, name }: { entry: McpConfigListEntryV1; name: string }) {
  const t = useWords(oneWords);
  const common = useWords(commonWords);
  const [isAsking, setAsking] = useState(false);
  const removing = useAction(async () => {
    const left = await signOutOf(entry);
    if (isRefusal(left)) return left;
    const refs = keychainRefsOf(entry);
    const removed = await removeConnector(entry);
    if (!isRefusal(removed)) await forgetKeys(refs);
    return removed;
  });
  /** Its page is gone by now, so what stays behind is told by itself. */
  async function forgetKeys(refs: readonly string[]): Promise<void> {
    const rest: string[] = [];
    for (const ref of refs) {
      if (isRefusal(await ask(operationAnswer(api.localRunner.removeMcpKeychainValue(ref))))) rest.push(ref);
    }
    const isWanted =
      rest.length > 0 &&
      (await api.dialog.confirmChoice({
        message: t.keysLeft(name),
        detail: t.keysLeftAbout,
        confirmLabel: common.retry,
      }));
    if (isWanted) await forgetKeys(rest);
  }
  const staysThere =
    isOfAnotherComputer(entry, useThisComputer()) && keysOf(entry).some(({ store }) => store === 'keychain');
  async function remove() {
    setAsking(true);
    const detail = staysThere ? t.removeAboutThere : t.removeAbout;
    const isWanted = await api.dialog.confirmChoice({
      message: t.removeAsk(name),
      detail,
      confirmLabel: t.remove,
      destructive: true,
    });
    setAsking(false);
    if (isWanted) await removing.run();
  }
  return (
    <footer>
      <Refused refusal={removing.refusal}>{t.notRemoved}</Refused>
      <div className="ConnectorBody-line">
        {t.removeThis}
        <Button size="small" busy={isAsking || removing.isBusy} onClick={() => void remove()}>
          {t.remove}
        </Button>
      </div>
    </footer>
  );
}
