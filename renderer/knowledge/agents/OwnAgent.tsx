/** The agent that everybody has: its name, and whether it works. */
import { useState } from 'react';
import type { PersonalAgentProfile } from '../../../core-adapter/knowledge/personalTasks.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { Switch } from '../../design/Switch.tsx';
import { TextField } from '../../design/TextField.tsx';
import { isOutdated, Refused } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { areaWords } from './areaWords.ts';

export function OwnAgent({ onChanged }: { onChanged(): void }) {
  const t = useWords(areaWords);
  const asked = useAnswer(() => part(api.personalAssistant.profile({ fresh: true }), it => it.profile));
  const [name, setName] = useState<string | null>(null);
  const changes = useChanges(asked, async (part, whole) => {
    // Each change has a revision of its own.
    const next = await whole();
    if (isRefusal(next)) return next;
    return api.personalAssistant.updateProfile({ expectedRevision: next.revision, ...part });
  });
  const { shown: profile, refusal } = changes;
  if (!profile) return null;
  const change = async (part: Partial<PersonalAgentProfile>) => {
    const isDone = await changes.change(part);
    if (isDone) onChanged();
    return isDone;
  };
  const refused = (
    <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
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
          onChecked={on => void change({ lifecycle: on ? 'enabled' : 'paused' })}
        />
      </CardRow>
      {name === null && refused}
      {name !== null && (
        <FormDialog
          title={t.rename}
          isWhole={name.trim() !== ''}
          onClose={() => setName(null)}
          onSend={async () => {
            // What was typed since stays, and so does a dialog that was opened since.
            if (await change({ name: name.trim() })) setName(now => (now === name ? null : now));
          }}
        >
          <TextField label={t.name} value={name} maxLength={80} onValue={setName} />
          {refused}
        </FormDialog>
      )}
    </Card>
  );
}
