/** The agent that everybody has: its name, and whether it works. */
import { useState } from 'react';
import type { PersonalAgentProfile } from '../../../core-adapter/knowledge/personalTasks.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { Switch } from '../../design/Switch.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { areaWords } from './areaWords.ts';

export function OwnAgent({ onChanged }: { onChanged(): void }) {
  const t = useWords(areaWords);
  const asked = useAnswer(() => part(api.personalAssistant.profile({ fresh: true }), it => it.profile));
  const [name, setName] = useState<string | null>(null);
  const saving = useAction(({ revision }: PersonalAgentProfile, changes: object) =>
    api.personalAssistant.updateProfile({ expectedRevision: revision, ...changes }),
  );
  const { answer: profile } = asked;
  if (!profile) return null;
  const change = async (changes: object) => {
    const done = await saving.run(profile, changes);
    asked.again();
    if (done) onChanged();
    return done !== null;
  };
  const refused = (
    <Refused refusal={saving.refusal} known={saving.refusal?.status === 409 && t.changedElsewhere}>
      {t.notDone}
    </Refused>
  );
  return (
    <Card>
      <CardRow label={profile.name}>
        <Button onClick={() => setName(profile.name)}>{t.rename}</Button>
      </CardRow>
      <CardRow label={t.works} about={t.worksAbout}>
        <Switch
          label={t.works}
          checked={profile.lifecycle === 'enabled'}
          disabled={saving.isBusy}
          onChecked={on => void change({ lifecycle: on ? 'enabled' : 'paused' })}
        />
      </CardRow>
      {name === null && refused}
      {name !== null && (
        <FormDialog
          title={t.rename}
          isWhole={name.trim() !== ''}
          isBusy={saving.isBusy}
          onClose={() => setName(null)}
          onSend={async () => void ((await change({ name: name.trim() })) && setName(null))}
        >
          <TextField label={t.name} value={name} maxLength={80} onValue={setName} />
          {refused}
        </FormDialog>
      )}
    </Card>
  );
}
