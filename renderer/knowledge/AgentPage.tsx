/** One named agent: what it waits for, what it remembers, and its notes. */
import { useState } from 'react';
import { type AgentDecision, type NamedAgent, readDecisions } from '../../core-adapter/knowledge/agents.ts';
import { readMemories } from '../../core-adapter/knowledge/memories.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { BookIcon, MoreIcon, ShieldIcon, TrashIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { AgentDialog } from './Agents.tsx';
import { agentResult } from './agentList.ts';
import { agentWords } from './agentWords.ts';
import './KnowledgePage.css';
import { knowledgeWords } from './knowledgeWords.ts';
import { agents } from './stores.ts';
import { Vaults } from './Vaults.tsx';

export default function AgentPage({ at }: { at: string | null }) {
  const t = useWords(agentWords);
  const agent = useStore(agents, ({ list }) => list.find(({ id }) => id === at));
  if (agent) return <Agent key={agent.id} agent={agent} />;
  return (
    <PlacePage title={t.agents}>
      <Nothing>{t.gone}</Nothing>
    </PlacePage>
  );
}

function Agent({ agent }: { agent: NamedAgent }) {
  const t = useWords(agentWords);
  const { id: veskId, name, title, conversationId, revision: expectedRevision } = agent;
  const [isOpen, setOpen] = useState(false);
  const removing = useAction(() => agentResult(api.veskArea.request('space.remove', { veskId, expectedRevision })));
  async function remove() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToRemove(name),
      ...{ confirmLabel: t.remove, destructive: true },
    });
    if (!isSure || !(await removing.run())) return;
    await agents.load();
    route.openPlace('knowledge');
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
          <Menu align="end" trigger={<IconButton icon={MoreIcon} label={t.edit} />}>
            <MenuItem onClick={() => setOpen(true)}>{t.change}</MenuItem>
            {expectedRevision !== undefined && <MenuItem onClick={() => void remove()}>{t.remove}</MenuItem>}
          </Menu>
        </>
      }
    >
      {title && <p>{title}</p>}
      <Refused refusal={removing.refusal}>{t.notDone}</Refused>
      <Decisions veskId={veskId} />
      <AgentMemories veskId={veskId} />
      <Vaults veskId={veskId} />
      {isOpen && <AgentDialog agent={agent} onClose={() => setOpen(false)} />}
    </PlacePage>
  );
}

function Decisions({ veskId }: { veskId: string }) {
  const t = useWords(agentWords);
  const { answer, again } = useAnswer(() =>
    part(agentResult(api.veskArea.request('space.decisions', { veskId })), readDecisions),
  );
  if (!answer || answer.decisions.length === 0) return null;
  return (
    <section>
      <h2>{t.waits}</h2>
      <ul className="Knowledge-list">
        {answer.decisions.map(one => (
          <Decision key={one.id} veskId={veskId} decision={one} onDecided={again} />
        ))}
      </ul>
    </section>
  );
}

interface DecisionProps {
  veskId: string;
  decision: AgentDecision;
  onDecided(): void;
}

function Decision({ veskId, decision: { id: decisionId, question, actions, revision }, onDecided }: DecisionProps) {
  const t = useWords(agentWords);
  const answering = useAction((action: string) => {
    const of = { veskId, decisionId, action, ...(revision !== undefined && { expectedRevision: revision }) };
    return agentResult(api.veskArea.request('space.answerDecision', of));
  });
  return (
    <li data-turn="">
      <ShieldIcon />
      <div className="Knowledge-words">
        <p>{question}</p>
        <Refused refusal={answering.refusal}>{t.notDone}</Refused>
      </div>
      {actions.map(({ action, label }) => (
        <Button
          key={action}
          size="small"
          disabled={answering.isBusy}
          onClick={() => void answering.run(action).then(onDecided)}
        >
          {label}
        </Button>
      ))}
    </li>
  );
}

function AgentMemories({ veskId }: { veskId: string }) {
  const t = useWords(agentWords);
  const known = useWords(knowledgeWords);
  const asked = useAnswer(() => part(agentResult(api.veskArea.request('space.memories', { veskId })), readMemories));
  const forgetting = useAction((memoryId: string) =>
    agentResult(api.veskArea.request('space.removeMemory', { veskId, memoryId })),
  );
  return (
    <section>
      <h2>{t.remembered}</h2>
      <Refused refusal={forgetting.refusal}>{t.notDone}</Refused>
      <Answered of={asked}>
        {({ memories }) =>
          memories.length === 0 ? (
            <Nothing>{t.nothing}</Nothing>
          ) : (
            <ul className="Knowledge-list">
              {memories.map(({ id, content, kind }) => (
                <li key={id}>
                  <BookIcon />
                  <div className="Knowledge-words">
                    <p>{content}</p>
                    <small>{known[kind]}</small>
                  </div>
                  <IconButton
                    icon={TrashIcon}
                    label={known.forget}
                    disabled={forgetting.isBusy}
                    onClick={() => void forgetting.run(id).then(asked.again)}
                  />
                </li>
              ))}
            </ul>
          )
        }
      </Answered>
    </section>
  );
}
