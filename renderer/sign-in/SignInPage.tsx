import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { Notice } from '../design/Notice.tsx';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { session, settings } from '../state/stores.ts';
import { SupportFacts } from '../support/SupportFacts.tsx';
import { supportWords } from '../words/support.ts';
import { useWords } from '../words/useWords.ts';
import { BrowserSignIn, type Provider } from './BrowserSignIn.tsx';
import { PasswordSignIn } from './PasswordSignIn.tsx';
import { Registration } from './Registration.tsx';
import { signInWords } from './signInWords.ts';
import './SignInPage.css';

export type SignInView =
  | { name: 'signIn' | 'register' }
  | { name: 'browser'; provider: Provider; inviteCode: string | null; back: 'signIn' | 'register' };

/** What is typed stays while one goes from one way of signing in to another. */
export interface TypedSignIn {
  email: string;
  setEmail(email: string): void;
  show(view: SignInView): void;
}

/** The window while nobody is signed in. */
export function SignInPage() {
  const t = useWords(signInWords);
  const language = useStore(settings, held => held.language);
  const [email, setEmail] = useState(() => session.get().user?.email ?? '');
  const [view, show] = useState<SignInView>({ name: 'signIn' });
  const typed = { email, setEmail, show };
  return (
    <main className="SignInPage">
      <Button
        kind="quiet"
        size="small"
        className="SignInPage-language"
        onClick={() => void settings.save({ language: language === 'zh' ? 'en' : 'zh' })}
      >
        {t.otherLanguage}
      </Button>
      <div className="SignInPage-column">
        <Mark />
        {view.name === 'signIn' && <PasswordSignIn {...typed} ended={<Ended />} />}
        {view.name === 'register' && <Registration {...typed} />}
        {view.name === 'browser' && (
          <BrowserSignIn
            provider={view.provider}
            inviteCode={view.inviteCode}
            onCancel={() => show({ name: view.back })}
          />
        )}
      </div>
      <Support />
    </main>
  );
}

/** The application's letter, as in the system's bar. */
const Mark = () => (
  <svg className="SignInPage-mark" width="44" height="44" viewBox="0 0 44 44" aria-hidden="true">
    <rect width="44" height="44" rx="11" />
    <path d="M13 13.5 22 31l9-17.5" />
  </svg>
);

/** The menu offers it to people who cannot sign in, too. */
function Support() {
  const t = useWords(supportWords);
  const [isOpen, setOpen] = useState(false);
  useEffect(() => api.on('app:openSupport', () => setOpen(true)), []);
  return (
    <Dialog open={isOpen} onClose={() => setOpen(false)} title={t.title}>
      <SupportFacts />
    </Dialog>
  );
}

/** Why somebody who was signed in is here again. */
function Ended(): ReactNode {
  const t = useWords(signInWords);
  const language = useStore(settings, held => held.language);
  const ended = useStore(session, held => held.ended);
  if (!ended) return null;
  const model = ended.byDeviceModel;
  const device = !model ? '' : language === 'zh' ? `（${model}）` : ` (${model})`;
  return <Notice>{ended.reason === 'signed_out_elsewhere' ? t.endedElsewhere(device) : t.endedExpired}</Notice>;
}
