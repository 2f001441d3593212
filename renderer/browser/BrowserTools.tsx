import { type FormEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import {
  displayAddress,
  type InAppBrowserSecurity,
  type InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { IconButton } from '../design/IconButton.tsx';
import {
  AlertIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  CloseIcon,
  GlobeIcon,
  type Icon,
  InfoIcon,
  LockIcon,
  MoreIcon,
  ReloadIcon,
} from '../design/icons.tsx';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { BrowserKeys } from './BrowserKeys.tsx';
import './BrowserTools.css';
import { activeTab, browser, forgetRefused, isJustOpened, onAddressAsked, refusedAddress } from './browserStore.ts';
import { browserWords } from './browserWords.ts';
import { useBrowserMenu } from './useBrowserMenu.ts';

const { inAppBrowser } = api;

export function BrowserTools() {
  const t = useWords(browserWords);
  const tab = useStore(browser, activeTab);
  const openMenu = useBrowserMenu(tab);
  const command = (name: 'back' | 'forward' | 'reload' | 'stop') => () =>
    void (tab && ask(inAppBrowser.command(tab.tabId, name)));
  return (
    <BrowserKeys className="BrowserTools">
      <IconButton
        isByView
        icon={ArrowLeftIcon}
        label={t.back}
        shortcut="CmdOrCtrl+["
        disabled={!tab?.canGoBack}
        onClick={command('back')}
      />
      {tab?.canGoForward && (
        <IconButton
          isByView
          icon={ArrowRightIcon}
          label={t.forward}
          shortcut="CmdOrCtrl+]"
          onClick={command('forward')}
        />
      )}
      {tab?.loading ? (
        <IconButton isByView icon={CloseIcon} label={t.stopLoading} shortcut="Escape" onClick={command('stop')} />
      ) : (
        <IconButton
          isByView
          icon={ReloadIcon}
          label={t.reload}
          shortcut="CmdOrCtrl+R"
          disabled={!tab?.url}
          onClick={command('reload')}
        />
      )}
      <AddressField key={tab?.tabId ?? ''} tab={tab} />
      <IconButton isByView icon={MoreIcon} label={t.more} onClick={() => void openMenu()} />
      {tab?.loading && <i className="BrowserTools-progress" style={{ width: `${tab.progress * 100}%` }} />}
    </BrowserKeys>
  );
}

const SECURITY: Record<Exclude<InAppBrowserSecurity, 'blank'>, [Icon, keyof typeof browserWords]> = {
  https: [LockIcon, 'secure'],
  http: [InfoIcon, 'insecure'],
  lan: [GlobeIcon, 'lan'],
  blocked: [AlertIcon, 'blocked'],
  error: [AlertIcon, 'error'],
};

function AddressField({ tab }: { tab: InAppBrowserTabState | null }) {
  const t = useWords(browserWords);
  const field = useRef<HTMLInputElement>(null);
  /** What the person types; null while the field shows where the page is. */
  const [typed, setTyped] = useState<string | null>(null);
  const url = tab?.url ?? '';
  const isBlank = tab !== null && url === '' && tab.openedBy === 'user';
  const tabId = tab?.tabId ?? '';
  useEffect(() => {
    const focus = () => {
      field.current?.focus();
      field.current?.select();
    };
    if (isBlank && isJustOpened(tabId)) focus();
    return onAddressAsked(focus);
  }, [isBlank, tabId]);

  // What is typed next takes the place of the address, also when the page has just changed that by itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new address alone undoes the selection.
  useLayoutEffect(() => {
    if (typed === null && document.activeElement === field.current) field.current?.select();
  }, [url]);

  async function go(event: FormEvent) {
    event.preventDefault();
    const text = typed ?? url;
    if (text.trim() === '') return;
    let tabId = tab?.tabId;
    if (tabId === undefined) {
      const opened = await ask(inAppBrowser.openTab());
      if (isRefusal(opened) || !opened.ok || opened.tabId === null) return;
      tabId = opened.tabId;
    }
    forgetRefused();
    const went = await ask(inAppBrowser.navigate(tabId, text));
    if (isRefusal(went)) return;
    // It stays to be mended. Once the field is left, it names the page that is shown.
    if (!went.ok) return refusedAddress.set({ tabId, shown: url, typed: text.trim(), code: went.code });
    // Unless the person has gone on typing.
    if (field.current?.value === text) field.current.blur();
  }

  const security = tab && tab.security !== 'blank' ? SECURITY[tab.security] : null;
  const [Icon, said] = security ?? [GlobeIcon, null];
  const about = said ? (t[said] as string) : undefined;
  const shown = displayAddress(url);
  const host = tab?.host && shown.startsWith(tab.host) ? tab.host : shown;
  return (
    <form className="Address" data-security={tab?.security} onSubmit={event => void go(event)}>
      <span title={about}>
        <Icon size={14} />
        {about && <span className="Unseen">{about}</span>}
      </span>
      <input
        ref={field}
        aria-label={t.address}
        placeholder={t.address}
        spellCheck={false}
        autoComplete="off"
        value={typed ?? url}
        onFocus={event => event.target.select()}
        onChange={event => setTyped(event.target.value)}
        onBlur={() => setTyped(null)}
        onKeyDown={event => {
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
          event.stopPropagation();
          setTyped(null);
          requestAnimationFrame(() => field.current?.select());
        }}
      />
      {url !== '' && (
        <span className="Address-short" aria-hidden="true">
          {host}
          <em>{shown.slice(host.length)}</em>
        </span>
      )}
    </form>
  );
}
