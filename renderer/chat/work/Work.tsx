import {
  createContext,
  lazy,
  type MouseEvent,
  memo,
  type ReactNode,
  Suspense,
  useContext,
  useId,
  useState,
} from 'react';
import { chatNow } from '../../attachments/FetchButton.tsx';
import { SmallPicture } from '../../attachments/SmallPicture.tsx';
import { Button } from '../../design/Button.tsx';
import {
  AlertIcon,
  BookIcon,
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
  TerminalIcon,
  ToolIcon,
} from '../../design/icons.tsx';
import { Link } from '../../markdown/Link.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { route } from '../../state/stores.ts';
import { duration } from '../state/figures.ts';
import type { ChatWords, Line, LineDetail, LineIcon, WorkEntry } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { foldedWork } from './entries.ts';
import { ProjectUpdate } from './ProjectUpdate.tsx';
import './Work.css';

const ICONS: Readonly<Record<LineIcon, Icon>> = {
  command: TerminalIcon,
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
  /** Of a run that was over before anybody looked. */
  isFolded: boolean;
}

/** What the assistant did and said on the way. */
export const Work = memo(function Work({ entries, isFolded }: WorkProps) {
  const { t } = useSpeech();
  if (!isFolded) return <div className="Work">{entries.map(workItem)}</div>;
  return (
    <div className="Work">
      {foldedWork(entries).map(item => {
        if (item.type === 'entry') return workItem(item.node.entry);
        const inside = item.nodes.map(({ entry }) => entry);
        if (item.type === 'filmstrip') return inside.map(workItem);
        const icon = item.group as LineIcon;
        return (
          <Disclosure key={item.key} icon={ICONS[icon]} title={manyOf(icon, inside.length, t)}>
            {inside.map(workItem)}
          </Disclosure>
        );
      })}
    </div>
  );
});

function manyOf(icon: LineIcon, count: number, t: ChatWords): string {
  if (icon === 'command') return t.manyCommand(count);
  if (icon === 'web') return t.manyWeb(count);
  return icon === 'file' ? t.manyFile(count) : t.manyOther(count);
}

function workItem({ key, parentKey, view, status, at }: WorkEntry) {
  if (view.type === 'said') return <Markdown key={key} text={view.text} isGrowing={view.isGrowing} />;
  const { startedAtMs, endedAtMs } = at;
  const took = startedAtMs !== undefined && endedAtMs !== undefined ? endedAtMs - startedAtMs : 0;
  return <WorkLine key={key} name={key} line={view} status={status} tookMs={took} isInside={parentKey !== null} />;
}

const STATUS_ICONS: Partial<Record<WorkEntry['status'], Icon>> = {
  failed: AlertIcon,
  cancelled: CloseIcon,
  waiting: ClockIcon,
};
/** Shorter times tell nobody anything. */
const TOLD_FROM_MS = 2_000;

interface WorkLineProps {
  name: string;
  line: Line;
  status: WorkEntry['status'];
  tookMs: number;
  /** Of a step that has a line itself. */
  isInside: boolean;
}

function WorkLine({ name, line, status, tookMs, isInside }: WorkLineProps) {
  const speech = useSpeech();
  const { icon, title, about, details } = line;
  return (
    <Disclosure
      name={name}
      icon={STATUS_ICONS[status] ?? ICONS[icon]}
      title={title}
      about={about}
      end={tookMs >= TOLD_FROM_MS ? duration(tookMs, speech) : undefined}
      status={status}
      isInside={isInside}
    >
      {details.length > 0 && details.map(detail)}
    </Disclosure>
  );
}

interface DisclosureProps {
  /** Of a line that may be opened again after it was out of sight; no other has it. */
  name?: string;
  icon: Icon;
  title: string;
  about?: string | undefined;
  end?: string | undefined;
  status?: string;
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

export function Disclosure({ name: step, icon: Icon, title, about, end, status, isInside, children }: DisclosureProps) {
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
      <Icon size={14} />
      <span className="Work-words">
        {title}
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
