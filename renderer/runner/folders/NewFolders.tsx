import type { LocalRunnerHostSettings } from '../../../window-contract/requests/runner/runnerHost.ts';
import { CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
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
  const saving = useAction((defaultPreset: LocalRunnerHostSettings['defaultPreset']) =>
    api.localRunner.updateSettings({ defaultPreset }),
  );
  const settings = saving.answer ?? held.answer;
  if (!settings) return null;
  return (
    <>
      <CardRow label={t.newFolders}>
        <Select
          label={t.newFolders}
          value={settings.defaultPreset}
          options={CHOICES.map(([value, name]) => ({ value, label: names[name], detail: details[name] }))}
          onValue={preset => void saving.run(preset)}
          disabled={saving.isBusy}
        />
      </CardRow>
      <Refused refusal={saving.refusal}>{t.refused}</Refused>
    </>
  );
}
