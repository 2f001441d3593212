import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, DeviceIcon } from '../design/icons.tsx';
import { Menu, MenuCheck, MenuSeparator } from '../design/Menu.tsx';
import { chatPlaces, showAllPlaces, showPlace } from '../page/chatPlaces.ts';
import type { ChatGroup } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

function useNameOfPlace() {
  const t = useWords(frameWords);
  const here = useStore(chatPlaces, held => held.here);
  return ({ placement, name }: ChatGroup) => {
    if (placement === 'cloud') return t.inCloud;
    return placement === here ? t.onThisComputer : (name ?? t.onOtherComputer(placement.slice(-4)));
  };
}

/** Nothing where all chats are in one place. */
export function PlaceChoice() {
  const t = useWords(frameWords);
  const nameOf = useNameOfPlace();
  const groups = useStore(chatPlaces, held => held.groups);
  const shown = useStore(chatPlaces, held => held.shown?.placement ?? null);
  if (groups.length === 0) return null;
  return (
    <Menu align="end" trigger={<IconButton size="small" icon={DeviceIcon} label={t.chatPlaces} />}>
      <MenuCheck isOn={shown === null} onOn={showAllPlaces}>
        {t.allChats}
      </MenuCheck>
      <MenuSeparator />
      {groups.map(group => (
        <MenuCheck key={group.placement} isOn={shown === group.placement} onOn={() => void showPlace(group.placement)}>
          {nameOf(group)}
        </MenuCheck>
      ))}
    </Menu>
  );
}

/** Above the list, while it shows the chats of one place alone. */
export function ShownPlace() {
  const t = useWords(frameWords);
  const nameOf = useNameOfPlace();
  const group = useStore(chatPlaces, held => held.groups.find(one => one.placement === held.shown?.placement));
  if (!group) return null;
  return (
    <div className="Sidebar-place">
      <DeviceIcon />
      <span>{nameOf(group)}</span>
      <IconButton size="small" icon={CloseIcon} label={t.allChats} onClick={showAllPlaces} />
    </div>
  );
}
