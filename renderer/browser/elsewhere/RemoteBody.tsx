import {
  type ClipboardEvent,
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { BrowserSession } from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import type { BrowserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import { resolveAddressInput } from '../../../window-contract/browser/inAppBrowserContracts.ts';
import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import {
  AlertIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  CloseIcon,
  InfoIcon,
  LockIcon,
  PlusIcon,
  ReloadIcon,
} from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { settings } from '../../state/stores.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { closeTab, navigate, openTab, readSession, sendInput, showTab } from './asking.ts';
import { barWords } from './barWords.ts';
import './Elsewhere.css';
import { elsewhereWords } from './elsewhereWords.ts';
import { RemoteChoice } from './RemoteChoice.tsx';
import { createRemoteInput, type RemoteSession } from './remoteSession.ts';
import { activeTab, watchedBrowser } from './watched.ts';
import { leaveBrowser, watchBrowser } from './watching.ts';

/** A browser that runs elsewhere: pictures of its pages, which take the pointer and the keys. */
export function RemoteBody({ of, chat }: ViewProps) {
  const t = useWords(elsewhereWords);
  const watching = useAnswer(() => watchBrowser(of), JSON.stringify(of));
  const session = useStore(watchedBrowser, held => held.now);
  useEffect(() => leaveBrowser, []);
  return (
    <div className="Remote">
      <Answered of={watching} lines={6}>
        {({ isGone }) =>
          isGone ? (
            <Ended chat={chat}>{t.gone}</Ended>
          ) : (
            session && <Watched session={session} chat={chat} again={watching.again} />
          )
        }
      </Answered>
    </div>
  );
}

interface EndedProps {
  kind?: 'info' | 'warning';
  chat: string | null;
  children: string;
}

const Ended = ({ kind = 'info', chat, children }: EndedProps) => (
  <>
    <Notice kind={kind}>{children}</Notice>
    <RemoteChoice chat={chat} hasEnded />
  </>
);

const KNOWN_ENDS = ['idle', 'desktop_offline', 'remote_control_off', 'limit'] as const;

interface WatchedProps {
  session: RemoteSession;
  chat: string | null;
  again(): void;
}

function Watched({ session, chat, again }: WatchedProps) {
  const t = useWords(elsewhereWords);
  const common = useWords(commonWords);
  const { sessionId, notice, downloads, end } = session;
  const notHandedBack = useStore(watchedBrowser, held => held.notHandedBack);
  if (end === 'refused') {
    const retry = (
      <Button size="small" onClick={again}>
        {common.retry}
      </Button>
    );
    return (
      <Notice kind="warning" action={retry}>
        {t.notWatched}
      </Notice>
    );
  }
  if (end !== null) {
    const known = KNOWN_ENDS.find(one => one === end);
    return (
      <Ended kind={end === 'error' ? 'warning' : 'info'} chat={chat}>
        {known ? t[known] : t.gone}
      </Ended>
    );
  }
  return (
    <>
      <Tools session={session} />
      <Refused refusal={notHandedBack}>{t.notHandedBack}</Refused>
      <ClosesSoon sessionId={sessionId} />
      {notice && !(notice.kind === 'page_blocked' && activeTab(session)?.blockedCode) && (
        <Notice code={notice.code}>
          {notice.kind === 'download' ? t.download(notice.fileName ?? t.aFile) : t[notice.kind]}
        </Notice>
      )}
      {downloads.map(one => (
        <Download key={one.fileId} sessionId={sessionId} fileId={one.fileId!} fileName={one.fileName ?? t.aFile} />
      ))}
      <Page key={session.sessionId} session={session} />
    </>
  );
}

const SOON_MS = 120_000;
const LOOK_EVERY_MS = 5_000;

/** Warns of the end of a browser that nobody uses. It looks when that may first be near, and then whether it still is. */
const ClosesSoon = memo(({ sessionId }: { sessionId: string }) => {
  const t = useWords(elsewhereWords);
  const language = useStore(settings, held => held.language);
  const session = useAnswer(() => readSession(sessionId), sessionId);
  const { idleReclaimAt, limits } = session.answer ?? {};
  const idleMs = idleReclaimAt ? Date.parse(idleReclaimAt) - Date.now() : (limits?.idleReclaimSeconds ?? 600) * 1_000;
  useLookAgain(session, true, Math.max(LOOK_EVERY_MS, idleMs - SOON_MS));
  if (!idleReclaimAt || idleMs > SOON_MS) return null;
  return <Notice>{t.closesAt(new Date(idleReclaimAt).toLocaleTimeString(language, { timeStyle: 'short' }))}</Notice>;
});

function Download({ fileName, ...of }: { sessionId: string; fileId: string; fileName: string }) {
  const t = useWords(elsewhereWords);
  const saving = useAction(() => api.browserElsewhere.saveFile(of.sessionId, of.fileId, fileName));
  const savedTo = saving.answer?.savedTo;
  const save = (
    <Button size="small" busy={saving.isBusy} onClick={() => void saving.run()}>
      {savedTo ? t.saveAgain : t.save}
    </Button>
  );
  return (
    <>
      <Notice kind={savedTo ? 'good' : 'info'} action={save}>
        {savedTo ? t.savedAs(savedTo) : t.download(fileName)}
      </Notice>
      <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
    </>
  );
}

const SECURITY = {
  secure: { icon: LockIcon, words: 'secure' },
  insecure: { icon: InfoIcon, words: 'insecure' },
  dangerous: { icon: AlertIcon, words: 'dangerous' },
} as const;

/** By how the browser is now; null where that doesn't tell. */
type IsDone = (now: BrowserSession) => boolean | null;
/** A page may lead on to another. */
const isAt = ({ tabs }: BrowserSession, tabId: string, url: string) =>
  tabs.some(one => one.tabId === tabId && one.url === url) || null;

function Tools({ session }: { session: RemoteSession }) {
  const t = useWords(elsewhereWords);
  const browser = useWords(barWords);
  const { sessionId, tabs, activeTabId } = session;
  const tab = activeTab(session);
  const security = tab && tab.security in SECURITY ? SECURITY[tab.security as keyof typeof SECURITY] : null;
  const [typed, setTyped] = useState<string | null>(null);
  const acting = useAction(
    (work: () => Promise<unknown>, _isDone: IsDone) => work(),
    async (_, isDone) => {
      const now = await readSession(sessionId);
      return isRefusal(now) ? null : isDone(now);
    },
  );
  const act = (work: () => Promise<unknown>, isDone: IsDone) => () => void acting.run(work, isDone);
  // Where a page is by now doesn't tell whether that was the way there.
  const go = (command: 'back' | 'forward' | 'reload' | 'stop') =>
    act(
      async () => tab && navigate(sessionId, tab.tabId, { command }),
      () => null,
    );
  async function visit(event: FormEvent) {
    event.preventDefault();
    if (!tab || !typed?.trim()) return;
    setTyped(null);
    // It searches where the browser of this computer does.
    const here = await ask(api.inAppBrowser.snapshot());
    const to = resolveAddressInput(typed, isRefusal(here) ? undefined : here.settings.searchEngine);
    if (to)
      act(
        () => navigate(sessionId, tab.tabId, { url: to.url }),
        now => isAt(now, tab.tabId, to.url),
      )();
  }
  return (
    <>
      <div className="Remote-tabs" aria-busy={acting.isBusy || undefined}>
        {tabs.map(({ tabId, title, url, group }) => (
          <span key={tabId} title={group?.name} data-active={tabId === activeTabId || undefined}>
            <button
              type="button"
              aria-pressed={tabId === activeTabId}
              onClick={act(
                () => showTab(sessionId, tabId),
                now => now.activeTabId === tabId,
              )}
            >
              {title || url || t.newTab}
            </button>
            <IconButton
              size="small"
              icon={CloseIcon}
              label={browser.closeTab(title || url || t.newTab)}
              onClick={act(
                () => closeTab(sessionId, tabId),
                now => !now.tabs.some(one => one.tabId === tabId),
              )}
            />
          </span>
        ))}
        <IconButton
          size="small"
          icon={PlusIcon}
          label={t.newTab}
          onClick={act(
            () => openTab(sessionId),
            now => now.tabs.length > tabs.length,
          )}
        />
      </div>
      <form className="Remote-address" onSubmit={event => void visit(event)}>
        <IconButton icon={ArrowLeftIcon} label={browser.back} disabled={!tab?.canGoBack} onClick={go('back')} />
        {tab?.canGoForward && <IconButton icon={ArrowRightIcon} label={browser.forward} onClick={go('forward')} />}
        {tab?.loading ? (
          <IconButton icon={CloseIcon} label={browser.stopLoading} onClick={go('stop')} />
        ) : (
          <IconButton icon={ReloadIcon} label={browser.reload} disabled={!tab?.url} onClick={go('reload')} />
        )}
        {security && (
          <span className="Remote-security" data-security={tab?.security} title={browser[security.words]}>
            <security.icon size={14} />
            <span className="Unseen">{browser[security.words]}</span>
          </span>
        )}
        <input
          aria-label={browser.address}
          spellCheck={false}
          autoComplete="off"
          value={typed ?? tab?.url ?? ''}
          onFocus={event => event.target.select()}
          onChange={event => setTyped(event.target.value)}
          onBlur={() => setTyped(null)}
        />
      </form>
      <Refused refusal={acting.refusal}>{t.notDone}</Refused>
      {tab?.blockedCode && (
        <Notice kind="warning" code={tab.blockedCode}>
          {t.page_blocked}
        </Notice>
      )}
    </>
  );
}

const BUTTONS = ['left', 'middle', 'right'] as const;
const WHEEL_MAX = 10_000;
/** What the window itself answers, and what no page elsewhere can have. */
const OWN_KEYS = new Set(['F6', 'Dead', 'Process', 'Unidentified']);
const SENT_WITH_CONTROL = new Set(['a', 'c', 'x', 'z']);

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent) =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);

function Page({ session }: { session: RemoteSession }) {
  const t = useWords(elsewhereWords);
  const { sessionId, activeTabId, frames, cursor } = session;
  const keys = useRef<HTMLTextAreaElement>(null);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const send = useMemo(
    () =>
      createRemoteInput(async batch => {
        const answer = await sendInput(sessionId, batch);
        setRefusal(isRefusal(answer) ? answer : null);
        return !isRefusal(answer);
      }),
    [sessionId],
  );
  const frame = activeTabId === null ? undefined : frames.get(activeTabId);
  if (!frame || activeTabId === null) return <div className="Remote-page" />;
  const act = (event: BrowserViewerInput) => send(activeTabId, event);
  const control = activeTab(session)?.controlledBy;
  // All input takes over from the assistant: passing over the page is none.
  const isOnlyLooking = Boolean(control && !control.takenOver);

  function place({ currentTarget, clientX, clientY }: MouseEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const within = (value: number) => Math.min(1, Math.max(0, value));
    return { x: within((clientX - left) / width), y: within((clientY - top) / height) };
  }
  const pointer = (type: 'move' | 'down' | 'up') => (event: MouseEvent) => {
    if (type === 'move' && isOnlyLooking) return;
    const clickCount = Math.min(3, Math.max(1, event.detail));
    const button = BUTTONS[event.button] ?? 'left';
    const pressed = type === 'move' ? {} : { button, clickCount };
    act({ kind: 'pointer', type, ...place(event), ...pressed, modifiers: modifiersOf(event) });
    if (type === 'down') keys.current?.focus({ preventScroll: true });
    if (type !== 'move') event.preventDefault();
  };
  const key = (type: 'down' | 'up') => (event: KeyboardEvent) => {
    const { key: name, code, ctrlKey, metaKey, nativeEvent } = event;
    if (nativeEvent.isComposing || OWN_KEYS.has(name)) return;
    const hasControl = ctrlKey || metaKey;
    // Letters come as text, also those that take several keys. Other shortcuts are the window's.
    if (name.length === 1 && !(hasControl && SENT_WITH_CONTROL.has(name.toLowerCase()))) return;
    event.preventDefault();
    event.stopPropagation();
    const known = /^[A-Za-z0-9]{1,32}$/.test(code) ? { code } : {};
    act({ kind: 'key', type, key: name, ...known, modifiers: modifiersOf(event) });
  };
  function write() {
    const field = keys.current!;
    if (field.value !== '') act({ kind: 'text', text: field.value.slice(0, 4_096) });
    field.value = '';
  }
  function paste(event: ClipboardEvent) {
    event.preventDefault();
    const text = event.clipboardData.getData('text/plain').replaceAll('\0', '').slice(0, 16_384);
    if (text !== '') act({ kind: 'paste', text });
  }

  const { format, data, width, height } = frame;
  const isAt = cursor?.tabRef.tabId === activeTabId;
  return (
    <div className="Remote-page">
      <Refused refusal={refusal}>{t.notDone}</Refused>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the field in it has the focus and the name. */}
      <div
        className="Remote-picture"
        style={{ aspectRatio: `${width} / ${height}` }}
        // A button that is let go beside the page would stay pressed there.
        onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
        onMouseDown={pointer('down')}
        onMouseUp={pointer('up')}
        onMouseMove={pointer('move')}
        onContextMenu={event => event.preventDefault()}
        onWheel={event => {
          const within = (delta: number) => Math.min(WHEEL_MAX, Math.max(-WHEEL_MAX, delta));
          const by = { deltaX: within(event.deltaX), deltaY: within(event.deltaY) };
          act({ kind: 'wheel', ...place(event), ...by, modifiers: modifiersOf(event) });
        }}
      >
        <img src={`data:image/${format};base64,${data}`} alt="" draggable={false} />
        {isAt && (
          <i className="Remote-cursor" style={{ left: `${cursor.to.x * 100}%`, top: `${cursor.to.y * 100}%` }} />
        )}
        <textarea
          ref={keys}
          aria-label={t.page}
          autoComplete="off"
          spellCheck={false}
          onKeyDown={key('down')}
          onKeyUp={key('up')}
          onInput={event => void ((event.nativeEvent as InputEvent).isComposing || write())}
          onCompositionEnd={write}
          onPaste={paste}
        />
      </div>
    </div>
  );
}
