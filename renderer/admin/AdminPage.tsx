import { useEffect, useState } from 'react';
import { AdminSignInStatus } from '../../core-contracts/account/adminAnswers.ts';
import { Button } from '../design/Button.tsx';
import { Tabs } from '../design/Tabs.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { adminWords } from './adminWords.ts';
import './AdminPage.css';
import { Access } from './Access.tsx';
import { AdminSignIn } from './AdminSignIn.tsx';
import { adminSignIn, consoleAnswer } from './adminCalls.ts';
import { Reports } from './Reports.tsx';
import { Status } from './Status.tsx';
import { Usage } from './Usage.tsx';
import { Users } from './Users.tsx';

const AREAS = { users: Users, usage: Usage, status: Status, reports: Reports, access: Access } as const;
const ORDER = Object.keys(AREAS) as (keyof typeof AREAS)[];

/** For administrators, who sign in a second time before Core tells them anything. */
export default function AdminPage() {
  const status = useAnswer(async () => {
    adminSignIn.set({ isSignedIn: null });
    const answer = await consoleAnswer(api.admin.authRequest('GET', '/status'), AdminSignInStatus);
    if (!isRefusal(answer)) adminSignIn.set({ isSignedIn: answer.signedIn });
    return answer;
  });
  const isSignedIn = useStore(adminSignIn, held => held.isSignedIn);
  useEffect(() => {
    const stop = api.onStepUpChanged(({ signedIn }) => adminSignIn.set({ isSignedIn: signedIn }));
    return () => {
      stop();
      // The next one to open this page may be somebody else.
      adminSignIn.set({ isSignedIn: null });
    };
  }, []);
  if (isSignedIn === null) return <Answered of={status}>{() => null}</Answered>;
  return isSignedIn ? <Console /> : <AdminSignIn />;
}

function Console() {
  const t = useWords(adminWords);
  const [area, setArea] = useState<keyof typeof AREAS>('users');
  const leaving = useAction(() => api.admin.authRequest('POST', '/logout'));
  const Area = AREAS[area];
  const tabs = ORDER.map(value => ({ value, label: t[value] }));
  // The main process forgets the second sign-in whatever Core answers.
  const leave = () => leaving.run().then(() => adminSignIn.set({ isSignedIn: false }));
  return (
    <div className="AdminPage">
      <Tabs label={t.administration} value={area} onValue={next => setArea(next)} tabs={tabs}>
        <div className="AdminPage-area">
          <Area />
        </div>
      </Tabs>
      <Button className="AdminPage-leave" size="small" busy={leaving.isBusy} onClick={() => void leave()}>
        {t.leave}
      </Button>
    </div>
  );
}
