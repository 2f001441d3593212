import { IconButton } from '../design/IconButton.tsx';
import { CheckIcon, MoreIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { useOffered } from '../page/offered.ts';
import { useText } from '../words/useWords.ts';
import { useSpeech } from './state/useSpeech.ts';

/** What the features offer for the chat as a whole. */
export function ChatMenu({ conversationId }: { conversationId: string }) {
  const { t } = useSpeech();
  const say = useText();
  const actions = useOffered().chatActions.filter(({ isThere }) => isThere?.(conversationId) ?? true);
  if (actions.length === 0) return null;
  return (
    <Menu align="end" isSteady trigger={<IconButton icon={MoreIcon} label={t.chatMenu} />}>
      {actions.map(({ id, words, isOn, run }) => (
        <MenuItem key={id} {...(isOn?.(conversationId) && { icon: CheckIcon })} onClick={() => run(conversationId)}>
          {say(words)}
        </MenuItem>
      ))}
    </Menu>
  );
}
