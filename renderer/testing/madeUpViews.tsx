/** Views for the pane that need no feature. */
import { useState } from 'react';
import { Button } from '../design/Button.tsx';
import { BookIcon, BrowserIcon } from '../design/icons.tsx';
import { offer } from '../page/offered.ts';
import { openView } from '../page/openView.ts';
import type { View, ViewProps } from '../page/slots.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';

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
  kind: 'notes',
  icon: BookIcon,
  wish: 440,
  title: ref => String(ref),
  Body: Notes,
  add: { words: { zh: '笔记', en: 'Notes' }, ref: () => 'Stone oven' },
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
      <Button size="small" onClick={() => openView('notes', 'From the site')}>
        Notes
      </Button>
    </>
  ),
  hand: () => ({ who: 'assistant', doing: 'Choosing the 9:10 crossing', stop() {}, takeOver() {} }),
};

offer([{ views: [notes, site] }]);
