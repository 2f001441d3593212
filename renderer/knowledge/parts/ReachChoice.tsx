/** Where something that VeskBrell is told counts: in every chat, in those of one project, or in one alone. */
import { useState } from 'react';
import { MEMORY_SCOPES } from '../../../core-contracts/knowledge/memory.ts';
import { either, type Read, record } from '../../../shared/reading/read.ts';
import { is, text } from '../../../shared/reading/values.ts';
import { SelectField } from '../../design/Select.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { useTitleOf } from '../../page/useTitleOf.ts';
import { api } from '../../state/bridge.ts';
import { conversations } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { reachWords } from './reachWords.ts';

export const readReach = either(
  record({ scope: is('user') }),
  record({ scope: is('project'), projectId: text() }),
  record({ scope: is('conversation'), conversationId: text() }),
);
export type Reach = Read<typeof readReach>;
export const EVERYWHERE: Reach = { scope: 'user' };

export interface ReachChoiceProps {
  value: Reach;
  onValue(value: Reach): void;
  disabled?: boolean;
}

export function ReachChoice({ value, onValue, disabled = false }: ReachChoiceProps) {
  const t = useWords(reachWords);
  const titleOf = useTitleOf();
  // As they were when it opened: what is chosen keeps its name.
  const [chats] = useState(() => conversations.get().list ?? []);
  const projects = useAnswer(() => api.project.list()).answer ?? [];
  const places = {
    user: [],
    project: projects.map(({ id, label }) => ({ value: id, label })),
    conversation: chats.map(chat => ({ value: chat.id, label: titleOf(chat) })),
  };
  const { scope } = value;
  const choose = (to: Reach['scope'], id = places[to][0]?.value ?? '') =>
    onValue(
      to === 'user' ? EVERYWHERE : to === 'project' ? { scope: to, projectId: id } : { scope: to, conversationId: id },
    );
  return (
    <>
      <SelectField
        label={t.reach}
        value={scope}
        options={MEMORY_SCOPES.filter(one => one === 'user' || places[one].length > 0).map(one => ({
          value: one,
          label: t[`in_${one}`],
        }))}
        onValue={to => choose(to)}
        disabled={disabled}
      />
      {value.scope !== 'user' && (
        <SelectField
          label={t[`which_${value.scope}`]}
          value={value.scope === 'project' ? value.projectId : value.conversationId}
          options={places[value.scope]}
          onValue={id => choose(scope, id)}
        />
      )}
    </>
  );
}
