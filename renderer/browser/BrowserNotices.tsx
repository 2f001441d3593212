import {
  displayAddress,
  type InAppBrowserNotice,
  type InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { AlertIcon, CloseIcon, DownloadIcon, InfoIcon } from '../design/icons.tsx';
import { viewOf } from '../page/offered.ts';
import { useReady } from '../page/useReady.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { type Spoken, useWords } from '../words/useWords.ts';
import { PREVIEW, refusedAddress } from './browserStore.ts';
import { browserWords, refusalWords } from './browserWords.ts';

type T = Spoken<typeof browserWords>;

const SHOWN_ADDRESS = 80;
const short = (url: string) => {
  const shown = displayAddress(url);
  return shown.length > SHOWN_ADDRESS ? `${shown.slice(0, SHOWN_ADDRESS)}…` : shown;
};

function sizeOf(bytes: number | null): string {
  if (bytes === null) return '';
  const units = ['KB', 'MB', 'GB'];
  let size = bytes / 1000;
  let at = 0;
  for (; size >= 1000 && at < units.length - 1; at++) size /= 1000;
  return `${size < 10 ? size.toFixed(1) : Math.round(size)} ${units[at]}`;
}

/** Of a tab: the page that it shows needs no name. */
function wordsOf(notice: InAppBrowserNotice, { host, url }: InAppBrowserTabState, t: T): string {
  const from = 'from' in notice && notice.from !== host ? notice.from : '';
  switch (notice.kind) {
    case 'opened_in_preview':
      return (viewOf(PREVIEW) ? t.toPreview : t.noPreview)(short(notice.url));
    case 'navigation_blocked':
      return t.navigationBlocked(short(notice.url));
    case 'lan_address':
      return t.lanAddress(notice.host);
    case 'dialog_ignored':
      return t.dialogIgnored(notice.host);
    case 'load_failed':
      return t.loadFailed;
    case 'certificate_error':
      return t.certificate(notice.host);
    case 'auth_refused':
      return t.authRefused(notice.host);
    case 'popup_blocked':
      return t.popupBlocked(from, short(notice.url));
    case 'download_blocked':
      if (notice.hasFailed) return t.downloadFailed(notice.filename || t.aFile);
      return notice.url === url
        ? t.leadsToFile(notice.filename || t.aFile, sizeOf(notice.totalBytes))
        : t.downloadHeld(from, notice.filename || t.aFile, sizeOf(notice.totalBytes));
  }
}

/** Why the tab did not go to an address; undefined where only the code says it. */
function useReason({ openedBy, controlled }: InAppBrowserTabState) {
  const reasons: Partial<Record<string, string>> = useWords(refusalWords);
  const isAssistants = openedBy === 'vesk' || controlled !== null;
  return (code: string | null) =>
    isAssistants && /^browser_url_(?:host|port)_forbidden$/.test(code ?? '')
      ? reasons['assistant']
      : reasons[code ?? ''];
}

export function BrowserNotices({ tab }: { tab: InAppBrowserTabState }) {
  const t = useWords(browserWords);
  const notice = tab.notices.at(-1);
  const broken = { crashed: t.crashed, unresponsive: t.hangs }[tab.errorCode ?? ''];
  // Else the notice says it.
  const isRefused =
    tab.security === 'blocked' && notice?.kind !== 'navigation_blocked' && notice?.kind !== 'opened_in_preview';
  const refused = useStore(refusedAddress, one => (one.tabId === tab.tabId ? one : null));
  const code = refused?.code ?? tab.blockedCode;
  const reason = useReason(tab)(code);
  return (
    <>
      {(broken || refused || isRefused) && (
        <div className="BrowserNotice" data-kind="bad" role="status">
          <AlertIcon />
          <p>
            {broken ?? (refused ? t.navigationBlocked(short(refused.typed)) : (reason ?? t.blocked))}{' '}
            {!broken && (reason ? refused && reason : <small>{code}</small>)}
          </p>
          {broken && <Reload tabId={tab.tabId} />}
        </div>
      )}
      {notice && <Newest notice={notice} tab={tab} />}
    </>
  );
}

function Reload({ tabId }: { tabId: string }) {
  const t = useWords(browserWords);
  return (
    <Button size="small" onClick={() => void ask(api.inAppBrowser.command(tabId, 'reload'))}>
      {t.tryAgain}
    </Button>
  );
}

/** One line for all notices: the others come when it is gone. */
function Newest({ notice, tab }: { notice: InAppBrowserNotice; tab: InAppBrowserTabState }) {
  const t = useWords(browserWords);
  const common = useWords(commonWords);
  const resolve = (action: 'allow' | 'download' | 'dismiss') => () => {
    // A page may want a hundred windows, and one no is enough.
    const all = tab.notices.filter(({ kind }) => kind === 'popup_blocked');
    const meant = action === 'dismiss' && notice.kind === 'popup_blocked' ? all : [notice];
    for (const { id } of meant) void ask(api.inAppBrowser.resolveNotice(tab.tabId, id, action));
  };
  // A page can bring another question under the pointer, or its own first one.
  // The same thing again may have another id; another thing of its kind is another question.
  const isReady = useReady(JSON.stringify({ ...notice, id: '' }));
  const decide = (action: 'allow' | 'download') => ({
    size: 'small' as const,
    'aria-disabled': !isReady || undefined,
    onClick: isReady ? resolve(action) : undefined,
  });
  const code = 'code' in notice ? notice.code : null;
  const reason = useReason(tab)(code);
  const waits = notice.kind === 'popup_blocked' || notice.kind === 'download_blocked';
  const isBad = notice.kind === 'load_failed' || notice.kind === 'certificate_error';
  const isOffered = notice.kind === 'download_blocked' && !notice.hasFailed;
  const Icon = isOffered ? DownloadIcon : waits || isBad ? AlertIcon : InfoIcon;
  return (
    <div className="BrowserNotice" data-kind={waits ? 'turn' : isBad ? 'bad' : undefined} role="status">
      <Icon />
      <p>
        {wordsOf(notice, tab, t)} {reason ?? (code && <small>{code}</small>)}{' '}
        {tab.notices.length > 1 && <small>{t.further(tab.notices.length - 1)}</small>}
      </p>
      {notice.kind === 'popup_blocked' && <Button {...decide('allow')}>{t.allowOnce}</Button>}
      {notice.kind === 'download_blocked' && (
        <Button {...decide('download')}>{notice.hasFailed ? t.tryAgain : t.download}</Button>
      )}
      {notice.kind === 'load_failed' && <Reload tabId={tab.tabId} />}
      <IconButton isByView size="small" icon={CloseIcon} label={common.dismiss} onClick={resolve('dismiss')} />
    </div>
  );
}
