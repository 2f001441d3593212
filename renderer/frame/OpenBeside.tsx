import { MadeRows } from '../chat/MadeRows.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { useAction } from '../page/answers.ts';
import { addedIn, useOffers } from '../page/offered.ts';
import { openAnother } from '../page/openView.ts';
import { FolderRows } from '../projects/FolderRows.tsx';
import { frameWords } from '../words/frame.ts';
import { useText, useWords } from '../words/useWords.ts';
import './OpenBeside.css';

/** The pane of a chat with nothing in it yet: all that can be opened there. */
export function OpenBeside({ chat }: { chat: string | null }) {
  const t = useWords(frameWords);
  const say = useText();
  const rows = addedIn(useOffers());
  const opening = useAction(openAnother);
  const open = (kind: string, projectId?: string) => void opening.run(kind, projectId);
  const ofFolder = rows.filter(({ add }) => add.of);
  return (
    <div className="OpenBeside">
      <Rows label={t.openBeside}>
        {rows
          .filter(({ add }) => !add.of)
          .map(({ kind, icon, add }) => (
            <Row
              key={kind}
              icon={icon}
              title={say(add.words)}
              about={add.about && say(add.about)}
              onPress={() => open(kind)}
            />
          ))}
      </Rows>
      {ofFolder.length > 0 && <FolderRows chat={chat} views={ofFolder} onOpen={open} />}
      {chat !== null && <MadeRows chat={chat} />}
    </div>
  );
}
