import { lazy, Suspense, useEffect, useLayoutEffect } from 'react';
import './App.css';
import { Spinner } from './design/Spinner.tsx';
import { ErrorBoundary } from './errors/ErrorBoundary.tsx';
import { useStorageTrouble } from './frame/useStorageTrouble.ts';
import { useOffers } from './page/offered.ts';
import { useStore } from './state/createStore.ts';
import { session, settings } from './state/stores.ts';
import { sayThatPagesWork } from './updates/updates.ts';
import { frameWords } from './words/frame.ts';
import { useWords } from './words/useWords.ts';

const loadFrame = () => import('./frame/Frame.tsx');
const Frame = lazy(async () => ({ default: (await loadFrame()).Frame }));
const StorageNotice = lazy(async () => ({ default: (await import('./frame/StorageNotice.tsx')).StorageNotice }));
const SignInPage = lazy(async () => ({ default: (await import('./sign-in/SignInPage.tsx')).SignInPage }));

export function App() {
  useAppearance();
  const phase = useStore(session, held => held.phase);
  const isLeaving = useStore(session, held => held.isLeaving);
  const { isWhole } = useOffers();
  const trouble = useStorageTrouble();
  return (
    <div className="App">
      <ErrorBoundary scope="storage" instead={null}>
        <Suspense>{trouble && <StorageNotice trouble={trouble} />}</Suspense>
      </ErrorBoundary>
      <div className="App-page">
        <ErrorBoundary scope="window" about={phase}>
          <Suspense fallback={<Starting />}>
            {phase === 'starting' && <Starting />}
            {phase === 'signedOut' && (
              <>
                <SignInPage />
                <ComesNext />
              </>
            )}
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

const SIGN_IN_PAGE_FIRST_MS = 1_000;

/** While somebody signs in, what they will see gets ready, and hears what the main process tells of this computer. */
function ComesNext() {
  useEffect(() => {
    const timer = setTimeout(() => {
      // A fault is told once it is needed.
      loadFrame().then(
        ({ offerTheRest }) => offerTheRest(),
        () => {},
      );
    }, SIGN_IN_PAGE_FIRST_MS);
    return () => clearTimeout(timer);
  }, []);
  return null;
}

/** Shows after a moment only. */
const Starting = () => (
  <p className="App-leaving" data-late>
    <Spinner />
  </p>
);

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
