import { useState } from 'react';
import { viewOf } from '../page/offered.ts';
import { usePane } from '../page/openView.ts';
import type { Tab } from '../page/panes.ts';
import { regions } from '../page/sidebarPlace.ts';
import { useStore } from '../state/createStore.ts';
import { frameWords } from '../words/frame.ts';
import { useText, useWords } from '../words/useWords.ts';

/** A view opens beside whoever goes on where they are: this says so to who cannot see it. */
export function ShownBeside() {
  const { tabs, shown } = usePane();
  const isThere = useStore(regions, ({ pane }) => pane !== 'none');
  const tab = isThere ? tabs[shown] : undefined;
  return (
    <p className="Unseen" role="status">
      {tab && <Name key={`${tab.id} ${tab.kind}`} {...tab} />}
    </p>
  );
}

/** As it was called when it came: a browser's changes with each page. In the pane itself the focus tells what is shown. */
function Name({ kind, ref: of }: Pick<Tab, 'kind' | 'ref'>) {
  const t = useWords(frameWords);
  const say = useText();
  const [name] = useState(() => (document.activeElement?.closest('.Pane') ? undefined : viewOf(kind)?.title(of)));
  return name && t.shownBeside(say(name));
}
