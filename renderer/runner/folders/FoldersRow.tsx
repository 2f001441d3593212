import { FolderIcon } from '../../design/icons.tsx';
import { Row } from '../../design/Rows.tsx';
import { route } from '../../state/stores.ts';
import { listed } from '../../words/joined.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { folderName } from './folderName.ts';
import { folderWords } from './folderWords.ts';
import { useFolders } from './useFolders.ts';

const NAMED = 3;

/** In which folders the assistant may work; their page is a press away. */
export function FoldersRow() {
  const t = useWords(folderWords);
  const language = useLanguage();
  const { answer } = useFolders();
  const names = answer?.map(folderName) ?? [];
  return (
    <Row
      icon={FolderIcon}
      title={t.folders}
      about={names.length > NAMED ? `${listed(names.slice(0, NAMED), language)}…` : listed(names, language) || t.youSee}
      end={answer && String(names.length)}
      leads
      onPress={() => route.openSettings('folders')}
    />
  );
}
