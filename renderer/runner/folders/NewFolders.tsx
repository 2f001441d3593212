import { CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { folderWords, presetDetails, presetWords } from './folderWords.ts';

/** Anything further is given to single folders. */
const CHOICES = [
  ['analysis_only', 'read_only'],
  ['project_work', 'project_work'],
] as const;

/** What the assistant may do in a folder that is added from now on. */
export function NewFolders() {
  const t = useWords(folderWords);
  const [names, details] = [useWords(presetWords), useWords(presetDetails)];
  const held = useAnswer(() => api.localRunner.getSettings());
  const { shown, refusal, change } = useChanges(held, part => api.localRunner.updateSettings(part));
  if (!shown) return null;
  return (
    <>
      <CardRow label={t.newFolders}>
        <Select
          label={t.newFolders}
          value={shown.defaultPreset}
          options={CHOICES.map(([value, name]) => ({ value, label: names[name], detail: details[name] }))}
          onValue={defaultPreset => void change({ defaultPreset })}
        />
      </CardRow>
      <Refused refusal={refusal}>{t.refused}</Refused>
    </>
  );
}
