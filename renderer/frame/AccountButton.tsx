import { ChevronUpDownIcon, GearIcon, SignOutIcon } from '../design/icons.tsx';
import { Menu, MenuItem, MenuSeparator } from '../design/Menu.tsx';
import { usePlanName } from '../page/usePlanName.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route, session } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './AccountButton.css';
import { leaveSidebar } from '../page/sidebarPlace.ts';

export function AccountButton() {
  const t = useWords(frameWords);
  const user = useStore(session, held => held.user);
  const plan = usePlanName(user?.plan);
  const name = user?.name || user?.email || t.account;

  async function signOut() {
    if (conversations.get().running.size > 0) {
      const choice = { message: t.signOutQuestion, detail: t.signOutAbout, confirmLabel: t.signOut, destructive: true };
      if ((await ask(api.dialog.confirmChoice(choice))) !== true) return;
    }
    await session.signOut();
  }

  const trigger = (
    <button type="button" className="AccountButton">
      <span className="AccountButton-mark" aria-hidden="true">
        {[...name][0]?.toUpperCase()}
      </span>
      <span className="AccountButton-words">
        <span className="AccountButton-name">{name}</span>
        {plan && <span className="AccountButton-plan">{plan}</span>}
      </span>
      <ChevronUpDownIcon />
    </button>
  );
  return (
    <Menu trigger={trigger} side="top">
      {user?.email && <div className="AccountButton-email">{user.email}</div>}
      <MenuItem
        icon={GearIcon}
        shortcut="CmdOrCtrl+,"
        onClick={() => {
          route.openSettings();
          leaveSidebar();
        }}
      >
        {t.settings}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={SignOutIcon} onClick={() => void signOut()}>
        {t.signOut}
      </MenuItem>
    </Menu>
  );
}
