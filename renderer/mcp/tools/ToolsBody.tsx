import { useEffect, useRef, useState } from 'react';
import type { ToolStoreEntry } from '../../../core-adapter/mcp/toolStore.ts';
import { Button } from '../../design/Button.tsx';
import { ArrowLeftIcon, type Icon, PlugIcon, SparkIcon, ToolIcon } from '../../design/icons.tsx';
import { Row } from '../../design/Rows.tsx';
import { SearchField } from '../../design/SearchField.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { isGone, useAction } from '../../page/answers.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { useSearch } from '../../page/useSearch.ts';
import { useSwitches } from '../../page/useSwitches.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import '../catalog/List.css';
import { connectorAt, openConnector } from '../catalog/catalog.ts';
import { Many } from '../catalog/Many.tsx';
import '../one/ConnectorBody.css';
import {
  fileEngines,
  installEngine,
  isStoreWhole,
  removeEngine,
  removeUserTool,
  switchStoreSkill,
  switchUserTool,
  toolDoc,
  toolStoreList,
  userTools,
} from './tools.ts';
import { toolsWords } from './toolsWords.ts';

/** All that the assistant can use, and what can be added to it. */
export function ToolsBody() {
  const [open, setOpen] = useState<ToolStoreEntry | null>(null);
  function show(tool: ToolStoreEntry) {
    const connector = tool.type === 'mcp_endpoint' && connectorAt(tool.id);
    if (connector) openConnector(connector.serverId);
    else setOpen(tool);
  }
  return (
    <div className="ConnectorBody">
      {open ? (
        <Tool tool={open} onBack={() => setOpen(null)} />
      ) : (
        <>
          <Store onOpen={show} />
          <Yours />
          <Formats />
        </>
      )}
    </div>
  );
}

const ICONS: Readonly<Record<ToolStoreEntry['type'], Icon>> = {
  skill: SparkIcon,
  core_tool: ToolIcon,
  mcp_endpoint: PlugIcon,
};

function Store({ onOpen }: { onOpen(tool: ToolStoreEntry): void }) {
  const t = useWords(toolsWords);
  const { typed, setTyped, query } = useSearch();
  const [isAdvanced, setAdvanced] = useState(false);
  const view = isAdvanced ? 'advanced' : 'standard';
  const found = useAnswer(() => toolStoreList({ view, ...(query !== '' && { q: query }) }), `${view} ${query}`);
  const whole = useAnswer(isStoreWhole);
  if (found.refusal?.status === 404) return null;
  return (
    <section>
      <SearchField label={t.search} value={typed} onValue={setTyped} />
      <div className="ConnectorBody-line">
        <span>{t.advanced}</span>
        <Switch label={t.advanced} checked={isAdvanced} onChecked={setAdvanced} />
      </div>
      {whole.answer === false && <small>{t.notFresh}</small>}
      <Answered of={found} lines={6}>
        {({ entries }) => (
          <>
            <Many key={`${view} ${query}`} list={entries} none={t.noneFound}>
              {entry => <Entry key={`${entry.type} ${entry.id}`} entry={entry} onOpen={onOpen} />}
            </Many>
          </>
        )}
      </Answered>
    </section>
  );
}

function Entry({ entry, onOpen }: { entry: ToolStoreEntry; onOpen(tool: ToolStoreEntry): void }) {
  const t = useWords(toolsWords);
  const { type, title, description, enabled } = entry;
  return (
    <Row
      icon={ICONS[type]}
      title={title}
      about={description}
      end={!enabled && t.off}
      is={enabled ? undefined : 'off'}
      onPress={() => onOpen(entry)}
    />
  );
}

function Tool({ tool, onBack }: { tool: ToolStoreEntry; onBack(): void }) {
  const t = useWords(toolsWords);
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => top.current?.querySelector('button')?.focus(), []);
  // Only Core's own tools have a page of their own.
  const doc = useAnswer(() => toolDoc(tool.type === 'core_tool' ? tool.id : ''), tool.id);
  return (
    <>
      <div ref={top}>
        <Button kind="quiet" size="small" icon={ArrowLeftIcon} onClick={onBack}>
          {t.back}
        </Button>
      </div>
      {doc.answer ? (
        <Markdown text={doc.answer.markdown} />
      ) : (
        <>
          <h2>{tool.title}</h2>
          <p>{tool.description}</p>
        </>
      )}
      {tool.type === 'skill' && <SkillSwitch skill={tool} />}
    </>
  );
}

function SkillSwitch({ skill: { id, title, enabled } }: { skill: ToolStoreEntry }) {
  const t = useWords(toolsWords);
  const listed = useAnswer(async () => {
    const found = await toolStoreList({ view: 'advanced', type: 'skill' });
    return isRefusal(found) ? found : { [id]: found.entries.find(one => one.id === id)?.enabled ?? enabled };
  }, id);
  const switches = useSwitches(listed, { read: one => one, save: switchStoreSkill });
  return (
    <>
      <div className="ConnectorBody-line">
        <span>{t.use(title)}</span>
        <Switch
          label={t.use(title)}
          checked={listed.answer ? switches.isOn(id) : enabled}
          onChecked={isOn => switches.turn(id, isOn)}
        />
      </div>
      <Refused refusal={switches.refusal}>{t.notSwitched}</Refused>
    </>
  );
}

function Yours() {
  const t = useWords(toolsWords);
  const tools = useAnswer(userTools);
  const switches = useSwitches(tools, {
    read: list => Object.fromEntries(list.map(({ userToolId, enabled }) => [userToolId, enabled])),
    save: switchUserTool,
  });
  const removing = useAction(
    async (userToolId: string) => {
      const answer = await removeUserTool(userToolId);
      await tools.again();
      return answer;
    },
    userToolId => isGone(tools.again, one => one.userToolId === userToolId),
  );
  if (!tools.answer || tools.answer.length === 0) return null;
  return (
    <section>
      <h3>{t.yours}</h3>
      <Refused refusal={switches.refusal ?? removing.refusal}>{t.notSwitched}</Refused>
      {tools.answer.map(({ userToolId, name, title }) => {
        const words = title ?? name;
        const remove = async () => {
          const choice = { message: t.removeAsk(words), confirmLabel: t.remove, destructive: true };
          if (await api.dialog.confirmChoice(choice)) await removing.run(userToolId);
        };
        return (
          <div key={userToolId} className="ConnectorBody-line">
            <span>{words}</span>
            <Button size="small" kind="quiet" disabled={removing.isBusy} onClick={() => void remove()}>
              {t.remove}
            </Button>
            <Switch
              label={t.use(words)}
              checked={switches.isOn(userToolId)}
              onChecked={isOn => switches.turn(userToolId, isOn)}
            />
          </div>
        );
      })}
    </section>
  );
}

const MEGABYTE = 1_000_000;
const LOOK_MS = 2_000;

function Formats() {
  const t = useWords(toolsWords);
  const engines = useAnswer(fileEngines);
  const changing = useAction(
    async (pack: string, isWanted: boolean) => {
      const answer = await (isWanted ? installEngine : removeEngine)(pack);
      await engines.again();
      return answer;
    },
    async (pack, isWanted) => {
      const now = await engines.again();
      const { state = '' } = now?.find(one => one.pack === pack) ?? {};
      return now && (/ing$/.test(state) || (state === 'installed') === isWanted);
    },
  );
  const isUnderWay = engines.answer?.some(({ state }) => /ing$/.test(state)) ?? false;
  useLookAgain(engines, isUnderWay, LOOK_MS);
  if (engines.refusal?.status === 404) return null;
  return (
    <section>
      <h3>{t.formats}</h3>
      <p>{t.formatsAbout}</p>
      <Answered of={engines} lines={3}>
        {list =>
          list.map(({ pack, title, byteLength, state }) => (
            <div key={pack} className="ConnectorBody-line">
              <span>
                {title ?? pack}
                {byteLength !== null && <small>{Math.ceil(byteLength / MEGABYTE)} MB</small>}
              </span>
              {/ing$/.test(state) ? (
                <small>{t.working}</small>
              ) : (
                <Button
                  size="small"
                  kind={state === 'installed' ? 'quiet' : 'plain'}
                  busy={changing.isBusy}
                  onClick={() => void changing.run(pack, state !== 'installed')}
                >
                  {state === 'installed' ? t.takeOut : t.install}
                </Button>
              )}
            </div>
          ))
        }
      </Answered>
      <Refused refusal={changing.refusal}>{t.notSwitched}</Refused>
    </section>
  );
}
