/** What an agent wrote to the person by itself. */
import { VESK_CONTACT_ACTIONS } from '../../../core-adapter/knowledge/agentArea.ts';
import { type AgentContact, readContactPreferences, readContacts } from '../../../core-adapter/knowledge/agentFacts.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { ChatIcon } from '../../design/icons.tsx';
import { Menu, MenuItem } from '../../design/Menu.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Switch } from '../../design/Switch.tsx';
import { isOutdated, Refused } from '../../page/Answered.tsx';
import { isGone, part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { useWords } from '../../words/useWords.ts';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

export function Contacts({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const { answer, again } = useAnswer(
    () => part(askAgent('contacts.list', { veskId }), it => readContacts(it)?.contacts),
    veskId,
  );
  if (!answer || answer.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.wrote}</h2>
      </div>
      <Rows isWhole>
        {answer.map(one => (
          <Contact key={one.id} veskId={veskId} contact={one} again={again} />
        ))}
      </Rows>
    </section>
  );
}

interface ContactProps {
  veskId: string;
  contact: AgentContact;
  again(): Promise<readonly AgentContact[] | null>;
}

function Contact({ veskId, contact: { id: contactId, words, at, revision, isAnswered }, again }: ContactProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const answering = useAction(
    (action: string) => askAgent('contacts.reply', { veskId, contactId, action, expectedRevision: revision }),
    // What was answered may leave the list.
    () => isGone(again, one => one.id === contactId && !one.isAnswered),
    again,
  );
  return (
    <Row
      icon={ChatIcon}
      title={words}
      about={moment(at)}
      below={
        <Refused refusal={answering.refusal} known={isOutdated(answering.refusal) && t.changedElsewhere}>
          {t.notDone}
        </Refused>
      }
    >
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
            <MenuItem key={action} onClick={() => void answering.run(action)}>
              {t[action]}
            </MenuItem>
          ))}
        </Menu>
      )}
    </Row>
  );
}

/** For all agents of the person. */
export function ContactPreferences() {
  const t = useWords(areaWords);
  const held = useAnswer(() => part(askAgent('space.contactPreferences'), readContactPreferences));
  const { shown, refusal, change } = useChanges(held, preferences =>
    askAgent('space.setContactPreferences', { preferences }),
  );
  if (!shown) return null;
  return (
    <Card>
      <CardRow label={t.mayWrite}>
        <Switch label={t.mayWrite} checked={shown.enabled} onChecked={enabled => void change({ enabled })} />
      </CardRow>
      <Refused refusal={refusal}>{t.notDone}</Refused>
    </Card>
  );
}
