import { FolderIcon } from '../../design/icons.tsx';
import { QuietName } from '../../design/QuietName.tsx';
import { useStore } from '../../state/createStore.ts';
import { conversations } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { folders, projectOfChat } from './chooseFolder.ts';
import { folderName } from './folderName.ts';
import { folderWords } from './folderWords.ts';

/** In which folder of this computer the chat works. */
export function ChatFolder({ chat }: { chat: string }) {
  const t = useWords(folderWords);
  const projectId = useStore(conversations, () => projectOfChat(chat));
  const folder = useStore(folders, ({ list }) => list?.find(one => projectId !== null && one.projectId === projectId));
  if (!folder) return null;
  const name = folderName(folder);
  return (
    <QuietName icon={FolderIcon} about={t.worksIn(name)}>
      <span>{name}</span>
    </QuietName>
  );
}
