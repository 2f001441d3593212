import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
import { Menu, MenuCheck, MenuItem, MenuSeparator, SubMenu } from '../design/Menu.tsx';
import { useOffered } from '../page/offered.ts';
import type { ChatAction } from '../page/slots.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import type { Conversation } from '../state/conversations.ts';
import { frameWords } from '../words/frame.ts';
import { useText, useWords } from '../words/useWords.ts';
import { pinChat, removeChat } from './chatDeeds.ts';
import { useSpeech } from './state/useSpeech.ts';

/** In this order, whoever offers them first. */
const USES = ['permission-mode', 'tools', 'related'];
const placeOf = ({ id }: ChatAction) => USES.indexOf(id);

export interface ChatMenuProps {
  chat: string;
  /** Null while Core has not told of it. */
  conversation: Conversation | null;
  onRename(): void;
}

/** What can be done with the chat as a whole. */
export function ChatMenu({ chat, conversation, onRename }: ChatMenuProps) {
  const { t } = useSpeech();
  const frame = useWords(frameWords);
  const say = useText();
  const titleOf = useTitleOf();
  const actions = useOffered().chatActions.filter(({ isThere }) => isThere?.(chat) ?? true);
  const of = (group: ChatAction['group']) => actions.filter(one => one.group === group);
  const row = ({ id, words, isOn, run }: ChatAction) =>
    isOn ? (
      <MenuCheck key={id} isOn={isOn(chat)} onOn={() => run(chat)}>
        {say(words)}
      </MenuCheck>
    ) : (
      <MenuItem key={id} onClick={() => run(chat)}>
        {say(words)}
      </MenuItem>
    );
  const [uses, becomes, devices, others] = [
    of('uses').toSorted((a, b) => placeOf(a) - placeOf(b)),
    of('becomes'),
    of('devices'),
    of(undefined),
  ];
  if (!conversation && actions.length === 0) return null;
  return (
    <Menu align="end" isSteady trigger={<IconButton icon={MoreIcon} label={t.chatMenu} />}>
      {conversation && (
        <>
          <MenuItem shortcut="F2" onClick={onRename}>
            {frame.rename}
          </MenuItem>
          <MenuItem onClick={() => void pinChat(conversation, titleOf(conversation))}>
            {conversation.pinned ? frame.unpin : frame.pinToTop}
          </MenuItem>
        </>
      )}
      {uses.length > 0 && <MenuSeparator />}
      {uses.map(row)}
      {becomes.length + devices.length > 0 && <MenuSeparator />}
      {becomes.map(row)}
      {devices.length > 0 && <SubMenu label={t.otherDevices}>{devices.map(row)}</SubMenu>}
      {others.length > 0 && <MenuSeparator />}
      {others.map(row)}
      {conversation && (
        <>
          <MenuSeparator />
          <MenuItem isDanger onClick={() => void removeChat(conversation, titleOf(conversation))}>
            {frame.delete}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
