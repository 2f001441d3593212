/** Chats of the person that an agent follows: it hears when what goes on there comes to an end. */
import { useEffect } from 'react';
import { readHome } from '../../../core-adapter/knowledge/agentFacts.ts';
import { Button } from '../../design/Button.tsx';
import { ChatIcon, PlusIcon } from '../../design/icons.tsx';
import { Menu, MenuItem } from '../../design/Menu.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Refused } from '../../page/Answered.tsx';
import { isGone, isSo, part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useNameOf, useTitleOf } from '../../page/useTitleOf.ts';
import { useStore } from '../../state/createStore.ts';
import { conversations } from '../../state/stores.ts';
import { frameWords } from '../../words/frame.ts';
import { useWords } from '../../words/useWords.ts';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

const OFFERED = 12;

export function Watches({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const frame = useWords(frameWords);
  const titleOf = useTitleOf();
  const nameOf = useNameOf();
  const chats = useStore(conversations, held => held.list);
  const { answer, again } = useAnswer(
    () => part(askAgent('space.home', { veskId }), it => readHome(it)?.watches),
    veskId,
  );
  const following = useAction(
    (conversationId: string) => askAgent('space.watch', { veskId, conversationId }),
    conversationId => isSo(again, all => all.some(one => one.conversationId === conversationId)),
    again,
  );
  const leaving = useAction(
    (watchId: string) => askAgent('space.unwatch', { veskId, watchId }),
    watchId => isGone(again, one => one.id === watchId),
    again,
  );
  const areListed = chats !== null;
  useEffect(() => {
    // Old ones are in no list.
    const unknown = areListed ? (answer ?? []).filter(one => !conversations.find(one.conversationId)) : [];
    for (const { conversationId } of unknown) void conversations.lookUp(conversationId);
  }, [answer, areListed]);
  if (!answer) return null;
  const watches = answer;
  const followed = new Set(watches.map(one => one.conversationId));
  const others = (chats ?? []).filter(({ id }) => !followed.has(id)).slice(0, OFFERED);
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.follows}</h2>
        {others.length > 0 && (
          <Menu
            align="end"
            trigger={
              <Button size="small" kind="quiet" icon={PlusIcon} busy={following.isBusy}>
                {t.follow}
              </Button>
            }
          >
            {others.map(chat => (
              <MenuItem key={chat.id} onClick={() => void following.run(chat.id)}>
                {titleOf(chat)}
              </MenuItem>
            ))}
          </Menu>
        )}
      </div>
      <Refused refusal={following.refusal ?? leaving.refusal}>{t.notDone}</Refused>
      {watches.length > 0 && (
        <Rows isWhole>
          {watches.map(({ id, conversationId }) => (
            <Row key={id} icon={ChatIcon} title={nameOf(conversationId) ?? frame.untitled}>
              <Button size="small" disabled={leaving.isBusy} onClick={() => void leaving.run(id)}>
                {t.unfollow}
              </Button>
            </Row>
          ))}
        </Rows>
      )}
    </section>
  );
}
