import { useEffect, useState } from 'react';
import type { KernelMcpDirectoryEntry } from '../../../core-adapter/mcp/directory.ts';
import { kernelMcpPaths } from '../../../core-adapter/mcp/paths.ts';
import type { McpConfigListEntryV1 } from '../../../core-adapter/mcp/serverConfig.ts';
import {
  buildKernelMcpGrantApproval,
  type KernelMcpOfferedTool,
  type KernelMcpStoredProposal,
  readKernelMcpGrants,
  readKernelMcpStoredProposal,
} from '../../../core-adapter/mcp/trustCards.ts';
import {
  MCP_SIDE_EFFECT_CLASSES,
  MCP_TOOL_SCOPE_MAX,
  type McpOutboundDataClass,
  type McpSideEffectClass,
} from '../../../core-contracts/mcp/values.ts';
import { sameJson } from '../../../shared/json.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Coming, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { isComing, useAnswer } from '../../page/useAnswer.ts';
import { isRefusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import {
  askKernel,
  type Connectors,
  connectorCatalog,
  connectorChange,
  lookAtConnectors,
  projectOf,
  readKernel,
  switchConnector,
} from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import { Facts } from '../catalog/Facts.tsx';
import { isTrouble } from '../catalog/turn.ts';
import { dataWords, effectWords, oneWords } from './oneWords.ts';
import { WhyNot } from './WhyNot.tsx';

export interface ToolsProps {
  server: KernelMcpDirectoryEntry;
  /** Null for one that can't be switched here. */
  entry: McpConfigListEntryV1 | null;
}

/** What it may do, by a reading of the list. */
const grantIn = (read: Connectors | null, serverId: string) =>
  read?.list.find(one => one.serverId === serverId)?.server?.grant ?? null;
type Grant = ReturnType<typeof grantIn>;
const allows = (grant: Grant, tools: readonly string[]) =>
  grant !== null && sameJson(grant.tools.toSorted(), tools.toSorted());

/** What the assistant may do with a connector, or the card on which that is decided. */
export function Tools({ server, entry }: ToolsProps) {
  const t = useWords(oneWords);
  const { grant, serverId } = server;
  const [isChoosing, setChoosing] = useState(false);
  const withdrawing = useAction(async () => {
    const answer = await connectorChange(
      askKernel(kernelMcpPaths.revoke(grant?.grantId ?? ''), 'POST'),
      now => grantIn(now, serverId) === null,
    );
    return isRefusal(answer) || !entry ? answer : switchConnector(entry, false);
  });
  return (
    <section>
      <h3>{t.allowed}</h3>
      {!grant || isChoosing ? (
        <Card
          serverId={serverId}
          status={server.state?.status}
          project={projectOf(entry)}
          held={grant?.tools ?? null}
          onDone={() => setChoosing(false)}
          // Who allows nothing has no use for it: it is off, rather than waiting for ever.
          onDeclined={async () => {
            if (grant || !entry) return setChoosing(false);
            await switchConnector(entry, false);
          }}
        />
      ) : (
        <>
          <ul className="ConnectorTools">
            {grant.tools.map(name => {
              const known = server.state?.detail.tools.find(tool => tool.name === name);
              return (
                <li key={name}>
                  <span>
                    {nameOf(name)}
                    {known?.description && <small>{known.description}</small>}
                    <Flags of={known?.descriptionFlags ?? []} />
                  </span>
                  {known?.sideEffectClass && <EffectMark of={known.sideEffectClass} />}
                </li>
              );
            })}
          </ul>
          <Given grantId={grant.grantId} />
          <Refused refusal={withdrawing.refusal}>{t.notAllowed}</Refused>
          <div className="ConnectorBody-buttons">
            <Button onClick={() => setChoosing(true)}>{t.change}</Button>
            <Button kind="quiet" busy={withdrawing.isBusy} onClick={() => void withdrawing.run()}>
              {t.withdraw}
            </Button>
          </div>
        </>
      )}
    </section>
  );
}

/** As people read it: Core's list has the names for programs alone. */
const nameOf = (tool: string) => onOneLine(tool).replace(/_+/g, ' ').trim() || tool;

/** Since when that is so, for which account, and what may be sent there. */
function Given({ grantId }: { grantId: string }) {
  const t = useWords(oneWords);
  const data = useWords(dataWords);
  const language = useLanguage();
  const grants = useAnswer(() => readKernel(kernelMcpPaths.grants(), readKernelMcpGrants), grantId);
  if (isComing(grants)) return <Coming lines={2} />;
  const found = grants.answer?.grants.find(one => one.grantId === grantId);
  if (!found) return null;
  const { grantedAt, account, dataScope } = found;
  const day = new Intl.DateTimeFormat(language, { dateStyle: 'medium' }).format(new Date(grantedAt));
  return (
    <Facts
      rows={[
        [t.since, day],
        [t.account, account.oauthSubject],
        [t.folders, dataScope.projectRoots.join('\n')],
        [t.sends, dataScope.outboundDataClasses.map(one => data[one]).join(', ')],
      ]}
    />
  );
}

interface CardProps {
  serverId: string;
  /** What was last heard of it. */
  status: string | undefined;
  project: string | null;
  /** What it may do already. */
  held: readonly string[] | null;
  onDone(): void;
  onDeclined(): Promise<void> | void;
}

function Card({ serverId, project, status, held, onDone, onDeclined }: CardProps) {
  const t = useWords(oneWords);
  const common = useWords(commonWords);
  const card = useAnswer(async () => {
    const told = await part(askKernel(kernelMcpPaths.trustCard(serverId), 'POST', { projectId: project }), it =>
      readKernelMcpStoredProposal(it.payload),
    );
    // It was asked just now, and the list doesn't know yet that it is in trouble.
    if (!isRefusal(told) && told?.proposal.tools.length === 0) void lookAtConnectors();
    return told;
  }, serverId);
  // Somebody has signed in to it, or its program is there now.
  const { again } = card;
  const mayHaveMore = card.answer?.proposal.tools.length === 0 && status !== 'needs_auth' && !isTrouble(status);
  useEffect(() => {
    if (mayHaveMore) again();
  }, [mayHaveMore, again]);
  const [isStale, setStale] = useState(false);
  return (
    <Answered of={card} lines={5}>
      {stored =>
        stored.proposal.tools.length === 0 ? (
          <WhyNot
            of={stored.serverStatus ?? { status: 'unknown', reason: null, httpStatus: null }}
            action={
              <Button size="small" busy={card.isAsking} onClick={card.again}>
                {common.retry}
              </Button>
            }
          >
            {isTrouble(stored.serverStatus?.status) ? null : t.noTools}
          </WhyNot>
        ) : (
          <>
            {isStale && <Notice kind="warning">{t.changed}</Notice>}
            <Choice
              key={stored.proposal.confirmationId}
              serverId={serverId}
              stored={stored}
              held={held}
              onDone={onDone}
              onDeclined={onDeclined}
              onStale={() => {
                setStale(true);
                card.again();
              }}
            />
          </>
        )
      }
    </Answered>
  );
}

/** Reading and changing is what a connector is for. Whatever leaves the house or can't be undone is ticked by hand. */
const TICKED: readonly (McpSideEffectClass | null)[] = ['none', 'read', 'write', 'local_write', 'remote_write'];

interface ChoiceProps extends Omit<CardProps, 'project' | 'status'> {
  stored: KernelMcpStoredProposal;
  /** Core has a newer card. */
  onStale(): void;
}

function Choice({ serverId, stored: { proposal }, held, onDone, onDeclined, onStale }: ChoiceProps) {
  const t = useWords(oneWords);
  const common = useWords(connectorsWords);
  const data = useWords(dataWords);
  const [ticked, setTicked] = useState<readonly string[]>(() =>
    proposal.tools
      .filter(tool => (held ? held.includes(tool.name) : TICKED.includes(tool.sideEffectClass)))
      .slice(0, MCP_TOOL_SCOPE_MAX)
      .map(({ name }) => name),
  );
  const [classes, setClasses] = useState<Readonly<Record<string, McpSideEffectClass>>>({});
  const offered = proposal.outboundDataClasses.filter(one => one !== 'none');
  const [mayLeave, setMayLeave] = useState<readonly McpOutboundDataClass[]>([]);
  const { confirmationId } = proposal;

  const allowing = useAction(async () => {
    const tools = proposal.tools
      .filter(({ name }) => ticked.includes(name))
      .map(tool => ({ name: tool.name, sideEffectClass: classes[tool.name] ?? tool.sideEffectClass ?? 'external' }));
    const outboundDataClasses = offered.length > 0 ? (mayLeave.length > 0 ? mayLeave : ['none']) : undefined;
    const body = buildKernelMcpGrantApproval(proposal, { tools, ...(outboundDataClasses && { outboundDataClasses }) });
    if (!body) return { success: false as const, code: 'request_invalid' };
    const names = tools.map(({ name }) => name);
    const before = grantIn(connectorCatalog.get().answer, serverId);
    const answer = await connectorChange(askKernel(kernelMcpPaths.approve(confirmationId), 'POST', body), now => {
      const grant = grantIn(now, serverId);
      if (!allows(grant, names)) return false;
      // Where only their kinds were changed, the list may look the same.
      return grant?.grantId === before?.grantId && allows(before, names) ? null : true;
    });
    if (isRefusal(answer) && answer.status === 409) onStale();
    return answer;
  });
  const declining = useAction(
    () => askKernel(kernelMcpPaths.decline(confirmationId), 'POST'),
    // It may do what it might before, and nothing more.
    async () => {
      const before = grantIn(connectorCatalog.get().answer, serverId);
      const now = await connectorCatalog.lookWhole();
      return now && sameJson(grantIn(now, serverId), before);
    },
  );
  const toggle = <T,>(list: readonly T[], one: T) =>
    list.includes(one) ? list.filter(other => other !== one) : [...list, one];

  return (
    <>
      <ul className="ConnectorTools">
        {proposal.tools.map(tool => (
          <li key={tool.name}>
            <label>
              <input
                type="checkbox"
                checked={ticked.includes(tool.name)}
                onChange={() => setTicked(toggle(ticked, tool.name))}
              />
              <span>
                {tool.title ?? nameOf(tool.name)}
                {tool.description && <small>{tool.description}</small>}
                <Flags of={tool.descriptionFlags} />
              </span>
            </label>
            <Effect
              tool={tool}
              chosen={classes[tool.name] ?? 'external'}
              onChosen={chosen => setClasses({ ...classes, [tool.name]: chosen })}
            />
          </li>
        ))}
      </ul>
      {offered.length > 0 && (
        <fieldset className="ConnectorTools-data">
          <legend>{t.mayLeave}</legend>
          {offered.map(one => (
            <label key={one}>
              <input
                type="checkbox"
                checked={mayLeave.includes(one)}
                onChange={() => setMayLeave(toggle(mayLeave, one))}
              />
              {data[one]}
            </label>
          ))}
        </fieldset>
      )}
      {proposal.tools.length > MCP_TOOL_SCOPE_MAX && (
        <Notice kind={ticked.length > MCP_TOOL_SCOPE_MAX ? 'warning' : 'info'}>
          {common.atMost(MCP_TOOL_SCOPE_MAX)}
        </Notice>
      )}
      <Refused refusal={allowing.refusal ?? declining.refusal}>{t.notAllowed}</Refused>
      <div className="ConnectorBody-buttons">
        <Button
          kind="primary"
          busy={allowing.isBusy}
          disabled={ticked.length === 0 || ticked.length > MCP_TOOL_SCOPE_MAX}
          onClick={async () => {
            if (await allowing.run()) onDone();
          }}
        >
          {t.allow(ticked.length)}
        </Button>
        <Button
          busy={declining.isBusy}
          onClick={async () => {
            if (await declining.run()) await onDeclined();
          }}
        >
          {t.dontAllow}
        </Button>
      </div>
    </>
  );
}

/** Who decides about a tool reads what its connector wrote about it. */
function Flags({ of }: { of: readonly string[] }) {
  const t = useWords(oneWords);
  return (
    of.length > 0 && (
      <small data-bad="">
        {t.flagged} <code>{of.join(', ')}</code>
      </small>
    )
  );
}

function EffectMark({ of }: { of: McpSideEffectClass }) {
  const t = useWords(effectWords);
  return (
    <span className="ConnectorTools-effect" data-effect={of}>
      {t[of]}
    </span>
  );
}

interface EffectProps {
  tool: KernelMcpOfferedTool;
  chosen: McpSideEffectClass;
  onChosen(chosen: McpSideEffectClass): void;
}

/** Where Core can't tell what a tool does, the person says it. */
function Effect({ tool, chosen, onChosen }: EffectProps) {
  const t = useWords(oneWords);
  const effects = useWords(effectWords);
  const { sideEffectClass, title, name } = tool;
  if (sideEffectClass) return <EffectMark of={sideEffectClass} />;
  const options = MCP_SIDE_EFFECT_CLASSES.filter(one => !one.endsWith('_write')).map(value => ({
    value,
    label: effects[value],
  }));
  return <Select label={t.kindOf(title ?? onOneLine(name))} value={chosen} options={options} onValue={onChosen} />;
}
