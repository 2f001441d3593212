import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { part } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { usePlanName } from '../page/usePlanName.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route, session } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { accountWords } from './accountWords.ts';
import './AccountPage.css';
import { Service } from './Service.tsx';
import { Sessions } from './Sessions.tsx';

export function AccountPage() {
  return (
    <>
      <Profile />
      <Sessions />
      <Service />
    </>
  );
}

function Profile() {
  const t = useWords(accountWords);
  const known = useStore(session, held => held.user);
  // Newer than what the sign-in told; until it comes, and without it, that is good enough.
  const profile = useAnswer(() => part(api.auth.getProfile(), ({ profile }) => profile)).answer;
  const { name = '', email = '', username = '', plan } = profile?.user ?? known ?? {};
  const planName = usePlanName(plan);
  return (
    <Card>
      <div className="AccountPage-person">
        <span className="AccountPage-mark" aria-hidden="true">
          {[...(name || email)][0]?.toUpperCase()}
        </span>
        <div className="AccountPage-names">
          <h2>{name || email}</h2>
          {name !== '' && email !== '' && <p>{email}</p>}
        </div>
      </div>
      {username !== '' && username !== email && username !== name && (
        <CardRow label={t.username}>
          <span className="AccountPage-value">{username}</span>
        </CardRow>
      )}
      {planName && (
        <CardRow label={t.plan} about={planName}>
          <Button onClick={() => route.openSettings('plan')}>{t.seePlan}</Button>
        </CardRow>
      )}
    </Card>
  );
}
