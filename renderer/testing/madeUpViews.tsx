/** Views for the pane that need no feature. */
import { useState } from 'react';
import { count } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { BookIcon, BrowserIcon, FileIcon } from '../design/icons.tsx';
import { asks, ongoingWork } from '../page/asks.ts';
import { offer } from '../page/offered.ts';
import { openView } from '../page/openView.ts';
import { say } from '../page/say.ts';
import type { AnswerPart, AnswerPartProps, AttachmentKind, ChatAction, View, ViewProps } from '../page/slots.ts';
import { useTypedValue } from '../page/typed/useTyped.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { session } from '../state/stores.ts';

const Notes = ({ of }: ViewProps) => {
  const [text, setText] = useState('');
  return (
    <div style={{ padding: 20 }}>
      <h2>{String(of)}</h2>
      <input aria-label="A note" value={text} onChange={event => setText(event.target.value)} />
      {Array.from({ length: 60 }, (_, at) => `Line ${at} of the notes.`).map(line => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
};

const notes: View = {
  kind: 'recipe',
  icon: BookIcon,
  wish: 440,
  title: ref => String(ref),
  Body: Notes,
  add: { at: 5, words: { zh: '笔记', en: 'Notes' }, ref: () => 'Stone oven' },
};

const site: View = {
  kind: 'site',
  icon: BrowserIcon,
  wish: 680,
  title: () => 'Island Ferry',
  Body: () => <ViewPlace id="site" />,
  Tools: ({ of }) => (
    <>
      <span style={{ flex: 1 }}>{String(of)}</span>
      <Button size="small" onClick={() => openView('recipe', 'From the site')}>
        Notes
      </Button>
    </>
  ),
  hand: () => ({ who: 'assistant', doing: 'Choosing the 9:10 crossing', stop() {}, takeOver() {} }),
};

/** Under each answer of the scene “parts”: one that is made anew when it comes back, and one that lives on. */
const scene = new URLSearchParams(location.search).get('scene');
const Guests = ({ runId }: AnswerPartProps) => {
  const [guests, setGuests] = useTypedValue(runId, 'guests', count, 4);
  return (
    <button type="button" data-guests={runId} onClick={() => setGuests(guests + 1)}>
      {guests} guests
    </button>
  );
};
const Clock = ({ runId }: AnswerPartProps) => {
  const [bornAt] = useState(() => Math.random());
  return <i data-widget={runId} data-born={bornAt} />;
};
const parts: AnswerPart[] = [
  { id: 'guests', isIn: () => scene === 'parts', Part: Guests },
  { id: 'widget', isIn: ({ runId }) => scene === 'parts' && runId.endsWith('999'), Part: Clock, livesOn: true },
];

const files: AttachmentKind = {
  id: 'files',
  icon: FileIcon,
  words: { zh: '文件…', en: 'Files…' },
  choose() {},
  Chips: () => <span style={{ padding: 8, border: '1px solid var(--line)', borderRadius: 8 }}>Lease.pdf</span>,
  of: () => ({ count: scene === 'attachments' ? 1 : 0 }),
  drop() {},
  isThere: () => scene === 'attachments',
};
const share: ChatAction = {
  id: 'share',
  words: { zh: '转到其他设备继续', en: 'Hand over to another device' },
  run() {},
  isThere: () => scene === 'attachments',
};

offer([{ views: [notes, site], answerParts: parts, attachments: [files], chatActions: [share] }]);

/** What waits and goes on in the scene “dock”, once somebody is signed in. */
function fillDock() {
  const chat = 'c0';
  const since = Date.now() - 180_000;
  const done: string[] = [];
  Object.assign(window, { done, asks, ongoingWork });
  const decide = (id: string, what: string) => async () => {
    done.push(what);
    if (what === 'refused') return { success: false as const, error: 'The folder is gone.' };
    asks.drop(id);
    return null;
  };
  asks.put({
    id: 'build',
    chat,
    since: since + 1,
    question: { zh: '要更改 build.json 吗？', en: 'Change build.json?' },
    about: {
      zh: '它决定“俱乐部网站”里运行哪些程序，所以还没有写入。之后可以撤销。',
      en: 'It decides which programs run in Club site, so nothing has been written yet. You can undo it later.',
    },
    choices: [
      { verb: { zh: '应用', en: 'Apply' }, kind: 'primary', run: decide('build', 'applied') },
      { verb: { zh: '放弃', en: 'Leave as it is' }, run: decide('build', 'refused') },
    ],
    view: ['recipe', 'build.json'],
  });
  asks.put({
    id: 'photos',
    chat,
    since: since + 2,
    question: { zh: '要删除 214 张重复的照片吗？', en: 'Delete 214 double photos?' },
    choices: [{ verb: { zh: '确认删除', en: 'Delete these files' }, kind: 'danger', run: decide('photos', 'deleted') }],
  });
  asks.put({ id: 'other', chat: 'c2', since: since + 3, question: 'Go on?', choices: [] });
  if (scene !== 'dock') {
    say(chat, 'companion', { zh: '浏览器伴侣已完成', en: 'The browser companion is done' }, 'Three crossings compared');
  }
  if (scene === 'tasks') {
    asks.put({
      id: 'folder',
      chat: null,
      since: since + 4,
      question: { zh: '要保留 12 个文件吗？', en: 'Keep 12 files?' },
      choices: [{ verb: { zh: '保留文件', en: 'Keep the files' }, run: decide('folder', 'kept') }],
    });
  }
  ongoingWork.put({
    id: 'report',
    chat,
    words: { zh: '撰写年度报告', en: 'Writing the yearly report' },
    progress: [4, 7],
  });
}

if (scene && ['dock', 'dock-told', 'tasks'].includes(scene)) session.onSignedIn(() => setTimeout(fillDock));
