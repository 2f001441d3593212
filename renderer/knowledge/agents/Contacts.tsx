/** What an agent wrote to the person by itself. */
import { VESK_CONTACT_ACTIONS } from '../../../core-adapter/knowledge/agentArea.ts';
import { type AgentContact, readContactPreferences, readContacts } from '../../../core-adapter/knowledge/agentFacts.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { ChatIcon } from '../../design/icons.tsx';
import { Menu, MenuItem } from '../../design/Menu.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useWords } from '../../words/useWords.ts';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

export function Contacts({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const { answer, again } = useAnswer(() => part(askAgent('contacts.list', { veskId }), readContacts), veskId);
  if (!answer || answer.contacts.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.wrote}</h2>
      </div>
      <ul className="Knowledge-list">
        {answer.contacts.map(one => (
          <Contact key={one.id} veskId={veskId} contact={one} onAnswered={again} />
        ))}
      </ul>
    </section>
  );
}

interface ContactProps {
  veskId: string;
  contact: AgentContact;
  onAnswered(): void;
}

function Contact({ veskId, contact: { id: contactId, words, at, revision, isAnswered }, onAnswered }: ContactProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const answering = useAction((action: string) =>
    askAgent('contacts.reply', { veskId, contactId, action, expectedRevision: revision }),
  );
  return (
    <li>
      <ChatIcon />
      <div className="Knowledge-words">
        <p>{words}</p>
        <small>{moment(at)}</small>
        <Refused refusal={answering.refusal} known={answering.refusal?.status === 409 && t.changedElsewhere}>
          {t.notDone}
        </Refused>
      </div>
      {!isAnswered && revision !== undefined && (
        <Menu
          align="end"
          trigger={
            <Button size="small" busy={answering.isBusy}>
              {t.answer}
            </Button>
          }
        >
          {VESK_CONTACT_ACTIONS.map(action => (
            <MenuItem key={action} onClick={() => void answering.run(action).then(onAnswered)}>
              {t[action]}
            </MenuItem>
          ))}
        </Menu>
      )}
    </li>
  );
}

/** For all agents of the person. */
export function ContactPreferences() {
  const t = useWords(areaWords);
  const { answer, again } = useAnswer(() => part(askAgent('space.contactPreferences'), readContactPreferences));
  const saving = useAction((enabled: boolean) => askAgent('space.setContactPreferences', { preferences: { enabled } }));
  if (!answer) return null;
  return (
    <Card>
      <CardRow label={t.mayWrite}>
        <Switch
          label={t.mayWrite}
          checked={answer.enabled}
          disabled={saving.isBusy}
          onChecked={on => void saving.run(on).then(again)}
        />
      </CardRow>
      <Refused refusal={saving.refusal}>{t.notDone}</Refused>
    </Card>
  );
}
