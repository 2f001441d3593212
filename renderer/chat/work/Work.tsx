import {
  createContext,
  lazy,
  type MouseEvent,
  memo,
  type ReactNode,
  Suspense,
  useContext,
  useId,
  useMemo,
  useState,
} from 'react';
import { quoted } from '../../../shared/shownText.ts';
import { chatNow } from '../../attachments/FetchButton.tsx';
import { SmallPicture } from '../../attachments/SmallPicture.tsx';
import { Button } from '../../design/Button.tsx';
import {
  AlertIcon,
  BookIcon,
  BrowserIcon,
  CheckIcon,
  ChevronRightIcon,
  ClockIcon,
  CloseIcon,
  DeviceIcon,
  FileIcon,
  GlobeIcon,
  type Icon,
  InfoIcon,
  ListIcon,
  ModelIcon,
  SearchIcon,
  TerminalIcon,
  ToolIcon,
} from '../../design/icons.tsx';
import { Link } from '../../markdown/Link.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { route } from '../../state/stores.ts';
import type { LineDetail, LineIcon, Speech, WorkEntry } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { ProjectUpdate } from './ProjectUpdate.tsx';
import { listedIn, type Stretch, stretchLine, timeTold, workItems } from './stretches.ts';
import './Work.css';

const ICONS: Readonly<Record<LineIcon, Icon>> = {
  command: TerminalIcon,
  browser: BrowserIcon,
  search: SearchIcon,
  web: GlobeIcon,
  desktop: DeviceIcon,
  skill: ToolIcon,
  mcp: ToolIcon,
  memory: BookIcon,
  app: ListIcon,
  file: FileIcon,
  document: FileIcon,
  thinking: ModelIcon,
  note: InfoIcon,
  task: ListIcon,
  check: CheckIcon,
};

export interface WorkProps {
  entries: readonly WorkEntry[];
  /** While the answer grows, what its last line says. */
  now?: string | undefined;
}

/** What the assistant did and said on the way. */
export const Work = memo(function Work({ entries, now }: WorkProps) {
  const speech = useSpeech();
  const items = useMemo(() => workItems(entries), [entries]);
  const last = items.findLast(({ type }) => type === 'stretch');
  return (
    <div className="Work">
      {items.map(item =>
        item.type === 'entry'
          ? entryLine(item.entry, speech, { isKept: item.isKept })
          : stretch(item, speech, item === last ? now : undefined),
      )}
    </div>
  );
});

function stretch(item: Stretch, speech: Speech, now: string | undefined) {
  const { icon, title, quote, about, end, only } = stretchLine(item, speech, now);
  const [first] = item.inside;
  const [one, ...more] = listedIn(item);
  const { view } = one!;
  return (
    <Disclosure
      key={item.key}
      name={item.key}
      icon={ICONS[icon]}
      title={title}
      quote={quote}
      about={about}
      end={end}
      status={only?.status}
      isInside={first!.parentKey !== null}
    >
      {more.length > 0
        ? [one!, ...more].map(entry => entryLine(entry, speech, { isListed: true }))
        : view.type === 'line' && view.details.length > 0 && view.details.map(detail)}
    </Disclosure>
  );
}

const STATUS_ICONS: Partial<Record<WorkEntry['status'], Icon>> = {
  failed: AlertIcon,
  cancelled: CloseIcon,
  waiting: ClockIcon,
};

interface EntryPlace {
  /** Below a line that stands for its neighbours. */
  isKept?: boolean;
  /** Within such a line, which has the icon. */
  isListed?: boolean;
}

function entryLine(entry: WorkEntry, speech: Speech, { isKept = false, isListed = false }: EntryPlace) {
  const { key, parentKey, view, status, at } = entry;
  if (view.type === 'said') return <Markdown key={key} text={view.text} isGrowing={view.isGrowing} />;
  const { icon, title, quote, about, details, part } = view;
  const { startedAtMs, endedAtMs } = at;
  const took = startedAtMs !== undefined && endedAtMs !== undefined ? endedAtMs - startedAtMs : 0;
  const isAllowed = part?.isConfirmed === true && status === 'done';
  return (
    <Disclosure
      key={key}
      name={key}
      icon={isListed ? undefined : isAllowed ? CheckIcon : (STATUS_ICONS[status] ?? ICONS[icon])}
      title={title}
      quote={quote}
      about={about}
      end={timeTold(took, speech)}
      status={isAllowed ? 'allowed' : status}
      isInside={!isListed && (isKept || parentKey !== null)}
    >
      {details.length > 0 && details.map(detail)}
    </Disclosure>
  );
}

interface DisclosureProps {
  /** Of a line that may be opened again after it was out of sight; no other has it. */
  name?: string;
  icon?: Icon | undefined;
  title: string;
  /** English words in a window of another language. */
  quote?: string | undefined;
  about?: string | undefined;
  end?: string | undefined;
  status?: string | undefined;
  isInside?: boolean;
  /** Nothing makes it a line that does not open. */
  children: ReactNode;
}

/** The run whose steps are shown. */
export const WorkOf = createContext('');

/** Rows out of sight are taken away and made again: what was opened is open then, too. */
const opened = new Set<string>();
const MOST_REMEMBERED = 500;

/** The list may follow its end when something grows: the line that was clicked stays where it is. */
function holdInPlace(line: HTMLElement) {
  const scroller = line.closest('.Transcript-scroller');
  const { top } = line.getBoundingClientRect();
  let frames = 12;
  const hold = () => {
    const moved = line.isConnected ? line.getBoundingClientRect().top - top : 0;
    if (scroller && Math.abs(moved) >= 1) scroller.scrollTop += moved;
    if (--frames > 0) requestAnimationFrame(hold);
  };
  requestAnimationFrame(hold);
}

export function Disclosure(props: DisclosureProps) {
  const { name: step, icon: Icon, title, quote, about, end, status, isInside, children } = props;
  const run = useContext(WorkOf);
  const name = step && `${run} ${step}`;
  const [isOpen, setOpen] = useState(name !== undefined && opened.has(name));
  const id = useId();
  const toggle = (event: MouseEvent<HTMLElement>) => {
    holdInPlace(event.currentTarget);
    setOpen(!isOpen);
    if (name === undefined) return;
    if (isOpen) opened.delete(name);
    else opened.add(name);
    if (opened.size > MOST_REMEMBERED) opened.delete(opened.values().next().value!);
  };
  const words = (
    <>
      {Icon && <Icon size={14} />}
      <span className="Work-words">
        {title}
        {quote && (
          <span className="Work-about" lang="en">
            {quoted(quote)}
          </span>
        )}
        {about && <span className="Work-about">{about}</span>}
      </span>
      {end && <span className="Work-end">{end}</span>}
    </>
  );
  if (!children) {
    return (
      <div className="Work-line" data-status={status} data-inside={isInside || undefined}>
        {words}
      </div>
    );
  }
  return (
    <div data-inside={isInside || undefined}>
      <button
        type="button"
        className="Work-line"
        data-status={status}
        aria-expanded={isOpen}
        aria-controls={isOpen ? id : undefined}
        onClick={toggle}
      >
        {words}
        <ChevronRightIcon size={14} className="Work-chevron" />
      </button>
      {isOpen && (
        <div className="Work-details" id={id}>
          {children}
        </div>
      )}
    </div>
  );
}

function Screenshot({ attachmentId, taskId }: Extract<LineDetail, { type: 'picture' }>) {
  const { t } = useSpeech();
  const picture = { attachmentId, conversationId: chatNow(), name: t.screenshot, ...(taskId && { taskId }) };
  return <SmallPicture picture={picture} otherwise={<p className="Work-text">{t.pictureFailed}</p>} />;
}

const UndoWrite = lazy(async () => ({ default: (await import('./UndoWrite.tsx')).UndoWrite }));
const BinaryCopy = lazy(() => import('./BinaryCopy.tsx'));
const RemoteControlOffer = lazy(async () => ({
  default: (await import('./RemoteControlOffer.tsx')).RemoteControlOffer,
}));
const WatchBrowser = lazy(() => import('./WatchBrowser.tsx'));

function detail(of: LineDetail, at: number): ReactNode {
  switch (of.type) {
    case 'code':
      return (
        <pre key={at} className="Work-code">
          {of.text}
        </pre>
      );
    case 'link':
      return (
        <p key={at} className="Work-text">
          <Link href={of.href}>{of.text}</Link>
        </p>
      );
    case 'file':
      return (
        <p key={at} className="Work-file">
          <span>{of.path}</span>
          {of.added !== null && <ins>+{of.added}</ins>}
          {of.removed !== null && <del>−{of.removed}</del>}
        </p>
      );
    case 'picture':
      return <Screenshot key={at} {...of} />;
    case 'settings':
      return (
        <div key={at}>
          <Button size="small" onClick={() => route.openSettings(of.tab)}>
            {of.text}
          </Button>
        </div>
      );
    case 'browserElsewhere':
      return (
        <Suspense key={at}>
          <WatchBrowser />
        </Suspense>
      );
    case 'projectUpdate':
      return <ProjectUpdate key={at} {...of} />;
    case 'undoWrite':
      return (
        <Suspense key={at}>
          <UndoWrite {...of} />
        </Suspense>
      );
    case 'remoteControl':
      return (
        <Suspense key={at}>
          <RemoteControlOffer {...of} />
        </Suspense>
      );
    case 'binary':
      return (
        <Suspense key={at}>
          <BinaryCopy {...of} />
        </Suspense>
      );
    default:
      return (
        <p key={at} className="Work-text">
          {of.text}
        </p>
      );
  }
}
