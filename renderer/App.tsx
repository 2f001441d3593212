import { lazy, Suspense, useEffect, useLayoutEffect } from 'react';
import './App.css';
import { Spinner } from './design/Spinner.tsx';
import { ErrorBoundary } from './errors/ErrorBoundary.tsx';
import { useOffers } from './page/offered.ts';
import { useStore } from './state/createStore.ts';
import { session, settings } from './state/stores.ts';
import { sayThatPagesWork } from './updates/updates.ts';
import { frameWords } from './words/frame.ts';
import { useWords } from './words/useWords.ts';

const Frame = lazy(async () => {
  // Its first page, which it would ask for only once it is there.
  import('./chat/ChatPage.tsx').catch(() => {});
  return { default: (await import('./frame/Frame.tsx')).Frame };
});
const StorageNotice = lazy(async () => ({ default: (await import('./frame/StorageNotice.tsx')).StorageNotice }));
const SignInPage = lazy(async () => ({ default: (await import('./sign-in/SignInPage.tsx')).SignInPage }));

export function App() {
  useAppearance();
  const phase = useStore(session, held => held.phase);
  const isLeaving = useStore(session, held => held.isLeaving);
  const { isWhole } = useOffers();
  return (
    <div className="App">
      <Suspense>
        <StorageNotice />
      </Suspense>
      <div className="App-page">
        <ErrorBoundary scope="window" about={phase}>
          <Suspense>
            {phase === 'signedOut' && <SignInPage />}
            {phase === 'signedIn' && (isLeaving ? <Leaving /> : <Frame />)}
            {(phase === 'signedOut' || isWhole) && <Works />}
          </Suspense>
        </ErrorBoundary>
      </div>
    </div>
  );
}

/** Comes to life once all that stands beside it was drawn without a fault. */
function Works() {
  useEffect(() => void sayThatPagesWork(), []);
  return null;
}

function Leaving() {
  const t = useWords(frameWords);
  return (
    <p className="App-leaving" role="status">
      <Spinner /> {t.signingOut}
    </p>
  );
}

function useAppearance() {
  const { theme, language } = useStore(settings, held => held);
  useLayoutEffect(() => {
    const page = document.documentElement;
    if (theme === 'system') page.removeAttribute('data-theme');
    else page.dataset['theme'] = theme;
  }, [theme]);
  useEffect(() => {
    document.documentElement.lang = language === 'zh' ? 'zh-CN' : 'en';
  }, [language]);
}
