/** One named agent: what it waits for, what it remembers, and its notes. */
import { useEffect, useState } from 'react';
import { type AgentDecision, type NamedAgent, readDecisions } from '../../core-adapter/knowledge/agents.ts';
import { readMemories } from '../../core-adapter/knowledge/memories.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { BookIcon, MoreIcon, ShieldIcon, TrashIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, isOutdated, Nothing, Refused } from '../page/Answered.tsx';
import { isGone, part, useAction } from '../page/answers.ts';
import { markPlace } from '../page/markPlace.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { useTypedValue } from '../page/typed/useTyped.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { AgentDialog } from './Agents.tsx';
import { AgentRoutines } from './agents/AgentRoutines.tsx';
import { AgentSources } from './agents/AgentSources.tsx';
import { askAgent } from './agents/area.ts';
import { Contacts } from './agents/Contacts.tsx';
import { Delegations } from './agents/Delegations.tsx';
import { Looks } from './agents/Looks.tsx';
import { OwnAgent } from './agents/OwnAgent.tsx';
import { PersonalTasks } from './agents/PersonalTasks.tsx';
import { Templates } from './agents/Templates.tsx';
import { Watches } from './agents/Watches.tsx';
import { agentWords } from './agentWords.ts';
import './parts/Knowledge.css';
import { knowledgeWords } from './knowledgeWords.ts';
import { Sources } from './Sources.tsx';
import { agents } from './stores.ts';
import { useNews } from './useNews.ts';
import { Vaults } from './Vaults.tsx';
import { WikiPages } from './wiki/WikiPages.tsx';

export default function AgentPage({ at }: { at: string | null }) {
  const t = useWords(agentWords);
  const agent = useStore(agents, ({ list, own }) => (own?.id === at ? own : list.find(({ id }) => id === at)));
  const isRead = useStore(agents, held => held.isRead);
  useEffect(() => void agents.load(), []);
  if (agent) return <Agent key={agent.id} agent={agent} />;
  return <PlacePage title={t.agents}>{isRead ? <Nothing>{t.gone}</Nothing> : <Skeleton lines={4} />}</PlacePage>;
}

function Agent({ agent }: { agent: NamedAgent }) {
  const t = useWords(agentWords);
  const { id: veskId, name, title, conversationId, revision: expectedRevision, isDefault } = agent;
  // It may have something to go on with once the person is back.
  useEffect(() => void ask(api.veskArea.request('space.runFollowUps', { veskId })), [veskId]);
  const load = () => void agents.load();
  const [isOpen, setOpen] = useState(false);
  const [forgotten, setForgotten] = useState(0);
  const news = useNews(forgotten);
  const removing = useAction(
    () => askAgent('space.remove', { veskId, expectedRevision }),
    () => isGone(agents.load, one => one.id === veskId),
  );
  async function remove() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToRemove(name),
      confirmLabel: t.remove,
      destructive: true,
    });
    if (!isSure) return;
    const isStillHere = markPlace();
    if (!(await removing.run())) return;
    await agents.load();
    if (isStillHere()) route.openPlace('knowledge');
  }
  return (
    <PlacePage
      title={name}
      actions={
        <>
          {conversationId && (
            <Button size="small" onClick={() => route.openChat(conversationId)}>
              {t.openChat}
            </Button>
          )}
          {!isDefault && (
            <Menu align="end" trigger={<IconButton icon={MoreIcon} label={t.edit} disabled={removing.isBusy} />}>
              <MenuItem onClick={() => setOpen(true)}>{t.change}</MenuItem>
              {expectedRevision !== undefined && <MenuItem onClick={() => void remove()}>{t.remove}</MenuItem>}
            </Menu>
          )}
        </>
      }
    >
      {title && <p>{title}</p>}
      <Refused refusal={removing.refusal}>{t.notDone}</Refused>
      <Decisions veskId={veskId} />
      <Contacts veskId={veskId} />
      <Delegations veskId={veskId} />
      {/* What the default one knows stands under Knowledge. */}
      {isDefault ? (
        <>
          <PersonalTasks />
          <OwnAgent onChanged={load} />
        </>
      ) : (
        <>
          <AgentMemories veskId={veskId} onForgotten={() => setForgotten(before => before + 1)} />
          <Vaults veskId={veskId} />
          <Sources veskId={veskId} />
          <WikiPages veskId={veskId} news={news} />
        </>
      )}
      <AgentRoutines veskId={veskId} />
      <Watches veskId={veskId} />
      <AgentSources veskId={veskId} />
      <Templates veskId={veskId} chat={conversationId} />
      <Looks agent={agent} again={agents.load} />
      {isOpen && <AgentDialog agent={agent} onClose={() => setOpen(false)} />}
    </PlacePage>
  );
}

function Decisions({ veskId }: { veskId: string }) {
  const t = useWords(agentWords);
  const { answer, again } = useAnswer(() =>
    part(askAgent('space.decisions', { veskId }), it => readDecisions(it)?.decisions),
  );
  if (!answer || answer.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.waits}</h2>
      </div>
      <Rows isWhole>
        {answer.map(one => (
          <Decision key={one.id} veskId={veskId} decision={one} again={again} />
        ))}
      </Rows>
    </section>
  );
}

interface DecisionProps {
  veskId: string;
  decision: AgentDecision;
  again(): Promise<readonly AgentDecision[] | null>;
}

/** These ask for nothing that could go wrong. */
const REFUSES = /^(?:reject|decline|deny|cancel|dismiss|skip|no)(?:_|$)/; // assumed

const WORDS_MAX = 8_000;
const readWords = text(WORDS_MAX, 0);

function Decision({ veskId, decision, again }: DecisionProps) {
  const t = useWords(agentWords);
  const { id: decisionId, question, actions, revision, reviewDigest, risk, takesText } = decision;
  const [words, setWords] = useTypedValue(decisionId, 'words', readWords, '');
  const answering = useAction(
    (action: string, riskAcknowledged: boolean) =>
      askAgent('space.answerDecision', {
        veskId,
        decisionId,
        action,
        ...(revision !== undefined && { expectedRevision: revision }),
        ...(reviewDigest !== undefined && { reviewDigest }),
        ...(words.trim() !== '' && { text: words }),
        ...(riskAcknowledged && { riskAcknowledged }),
      }),
    () => isGone(again, one => one.id === decisionId),
    again,
  );
  async function decide(action: string, label: string) {
    const isRisky = risk !== undefined && !REFUSES.test(action);
    const choice = { message: question, detail: risk ?? '', confirmLabel: label, destructive: true };
    if (isRisky && !(await api.dialog.confirmChoice(choice))) return;
    if (await answering.run(action, isRisky)) setWords('');
  }
  const { refusal } = answering;
  return (
    <Row
      is="turn"
      icon={ShieldIcon}
      title={question}
      about={risk}
      isTrouble
      below={
        <>
          {takesText && <TextField label={t.yourWords} value={words} maxLength={WORDS_MAX} onValue={setWords} />}
          <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
            {t.notDone}
          </Refused>
        </>
      }
    >
      {actions.map(({ action, label }) => (
        <Button key={action} size="small" disabled={answering.isBusy} onClick={() => void decide(action, label)}>
          {label}
        </Button>
      ))}
    </Row>
  );
}

function AgentMemories({ veskId, onForgotten }: { veskId: string; onForgotten(): void }) {
  const t = useWords(agentWords);
  const known = useWords(knowledgeWords);
  const asked = useAnswer(() => part(askAgent('space.memories', { veskId }), it => readMemories(it)?.memories));
  const forgetting = useAction(
    (memoryId: string) => askAgent('space.removeMemory', { veskId, memoryId }),
    memoryId => isGone(asked.again, one => one.id === memoryId),
  );
  async function forget(id: string, content: string) {
    const isSure = await api.dialog.confirmChoice({
      message: known.sureToForget(content.length > 200 ? `${content.slice(0, 200)}…` : content),
      confirmLabel: known.forget,
      destructive: true,
    });
    if (!isSure) return;
    if (await forgetting.run(id)) onForgotten();
    asked.again();
  }
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.remembered}</h2>
      </div>
      <Refused refusal={forgetting.refusal}>{t.notDone}</Refused>
      <Answered of={asked}>
        {memories =>
          memories.length === 0 ? (
            <Nothing>{t.nothing}</Nothing>
          ) : (
            <Rows isWhole>
              {memories.map(({ id, content, kind }) => (
                <Row key={id} icon={BookIcon} title={content} about={known[kind]}>
                  <IconButton
                    icon={TrashIcon}
                    label={known.forget}
                    disabled={forgetting.isBusy}
                    onClick={() => void forget(id, content)}
                  />
                </Row>
              ))}
            </Rows>
          )
        }
      </Answered>
    </section>
  );
}
