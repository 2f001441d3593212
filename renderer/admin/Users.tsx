import { useState } from 'react';
import { type AdminUser, AdminUsersAnswer } from '../../core-contracts/account/adminAnswers.ts';
import { Button } from '../design/Button.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { SearchField } from '../design/SearchField.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { usePlanNames } from '../page/usePlanName.ts';
import { useSearch } from '../page/useSearch.ts';
import { useWords } from '../words/useWords.ts';
import { consoleAnswer, findUsers } from './adminCalls.ts';
import { adminWords } from './adminWords.ts';
import { UserPage } from './UserPage.tsx';
import './Users.css';

export function Users() {
  const t = useWords(adminWords);
  const { typed, setTyped, query } = useSearch();
  const [open, setOpen] = useState<string | null>(null);
  if (open !== null) return <UserPage userId={open} onBack={() => setOpen(null)} />;
  return (
    <>
      <SearchField label={t.search} value={typed} onValue={setTyped} />
      <Found key={query} query={query} onOpen={setOpen} />
    </>
  );
}

function Found({ query, onOpen }: { query: string; onOpen(userId: string): void }) {
  const t = useWords(adminWords);
  const planName = usePlanNames();
  const first = useAnswer(() => consoleAnswer(findUsers(query), AdminUsersAnswer));
  const [more, setMore] = useState<{ users: readonly AdminUser[]; nextCursor: string | null } | null>(null);
  const loading = useAction((from: string) => consoleAnswer(findUsers(query, from), AdminUsersAnswer));
  return (
    <section className="Users">
      <Answered of={first} lines={6}>
        {({ users, total, nextCursor }) => {
          const all = [...users, ...(more?.users ?? [])];
          const cursor = more ? more.nextCursor : nextCursor;
          const load = async (from: string) => {
            const next = await loading.run(from);
            if (next) setMore({ users: [...(more?.users ?? []), ...next.users], nextCursor: next.nextCursor });
          };
          if (all.length === 0) return <Nothing>{t.noUsers}</Nothing>;
          return (
            <>
              <Rows isWhole>
                {all.map(({ id, email, name, plan, status }) => (
                  <Row
                    key={id}
                    title={name || email || id}
                    about={name && email}
                    end={
                      <>
                        {status === 'disabled' && <span className="Users-disabled">{t.disabled} · </span>}
                        {planName(plan)}
                      </>
                    }
                    leads
                    onPress={() => onOpen(id)}
                  />
                ))}
              </Rows>
              <Refused refusal={loading.refusal}>{t.notLoaded}</Refused>
              {cursor && (
                <Button kind="quiet" size="small" busy={loading.isBusy} onClick={() => void load(cursor)}>
                  {t.more(all.length, total ?? all.length)}
                </Button>
              )}
            </>
          );
        }}
      </Answered>
    </section>
  );
}
