import { type AccountSession, AccountSessionsAnswer } from '../../core-contracts/account/answers.ts';
import { Button } from '../design/Button.tsx';
import { Section } from '../design/Card.tsx';
import { BrowserIcon, DeviceIcon, PhoneIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, NotAnswered, Refused } from '../page/Answered.tsx';
import { isGone, part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { whenOf } from '../words/dates.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { accountWords } from './accountWords.ts';
import './Sessions.css';

const seenAt = ({ lastSeenAt }: AccountSession) => (lastSeenAt ? Date.parse(lastSeenAt) : 0);

/** Where the account is signed in. */
export function Sessions() {
  const t = useWords(accountWords);
  const sessions = useAnswer(() =>
    part(api.auth.sessions(), ({ payload }) => AccountSessionsAnswer(payload)?.sessions),
  );
  const isOffered = !(sessions.refusal && 'unavailable' in sessions.refusal && sessions.refusal.unavailable);
  const all = [...(sessions.answer ?? [])].sort(
    (a, b) => Number(b.current) - Number(a.current) || seenAt(b) - seenAt(a),
  );
  return (
    <Section title={t.sessions} about={t.sessionsAbout}>
      {isOffered && !sessions.answer && (
        <Answered of={sessions} lines={5}>
          {() => null}
        </Answered>
      )}
      <Rows isWhole>
        {!isOffered && <Row title={t.noSessions} is="off" />}
        {all.map(one => (
          <SessionRow key={one.sessionId} session={one} again={sessions.again} />
        ))}
        <Everywhere />
      </Rows>
      {sessions.answer && <NotAnswered of={sessions} />}
    </Section>
  );
}

const FORMS: readonly [form: RegExp, icon: typeof DeviceIcon, words: 'onWeb' | 'onPhone' | 'onDesktop'][] = [
  [/_(?:web|web_workbench|browser_extension)$/, BrowserIcon, 'onWeb'],
  [/_(?:ios|android|mobile_remote)$/, PhoneIcon, 'onPhone'],
  [/./, DeviceIcon, 'onDesktop'],
];

interface RowProps {
  session: AccountSession;
  again(): Promise<readonly AccountSession[] | null>;
}

function SessionRow({ session, again }: RowProps) {
  const t = useWords(accountWords);
  const language = useLanguage();
  const ending = useAction(
    () => api.auth.revokeSession(session.sessionId),
    () => isGone(again, one => one.sessionId === session.sessionId),
  );
  const { current, deviceModel, productForm, lastSeenAt } = session;
  const [, SessionIcon, form] = FORMS.find(([pattern]) => pattern.test(productForm)) ?? FORMS.at(-1)!;
  const name = deviceModel ?? t[form];
  async function end() {
    const choice = { message: t.endQuestion(name), detail: t.endDetail, confirmLabel: t.end, destructive: true };
    if ((await api.dialog.confirmChoice(choice)) && (await ending.run())) await again();
  }
  return (
    <Row
      icon={SessionIcon}
      title={name}
      about={[deviceModel && t[form], current ? t.activeNow : lastSeenAt && t.active(whenOf(lastSeenAt, language))]
        .filter(Boolean)
        .join(' · ')}
      end={current && <span className="Sessions-here">{t.thisComputer}</span>}
      below={<Refused refusal={ending.refusal}>{t.notEnded(name)}</Refused>}
    >
      {!current && (
        <Button size="small" busy={ending.isBusy} onClick={() => void end()} aria-label={t.endOn(name)}>
          {t.end}
        </Button>
      )}
    </Row>
  );
}

function Everywhere() {
  const t = useWords(accountWords);
  const leaving = useAction(() => api.auth.logoutAllSessions());
  async function leave() {
    const choice = { message: t.allQuestion, detail: t.allDetail, confirmLabel: t.allVerb, destructive: true };
    if (await api.dialog.confirmChoice(choice)) await leaving.run();
  }
  return (
    <Row title={t.all} about={t.allAbout} below={<Refused refusal={leaving.refusal}>{t.notAll}</Refused>}>
      <Button busy={leaving.isBusy} onClick={() => void leave()} aria-label={t.all}>
        {t.end}…
      </Button>
    </Row>
  );
}
