import { Button } from '../design/Button.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { PROVIDERS, type Provider } from './BrowserSignIn.tsx';
import { signInWords } from './signInWords.ts';

/** The ways to sign in that go through the browser, where this Core has them. */
export function Providers({ onChosen }: { onChosen(provider: Provider): void }) {
  const t = useWords(signInWords);
  const offered = useAnswer(() => api.auth.loginOptions()).answer?.thirdPartySignIn;
  if (offered === 'web_only') return <p className="SignInPage-words">{t.webOnly}</p>;
  return (
    // Its place is kept while the answer is on its way.
    <div className="Providers" data-offered={offered === 'available' || undefined} inert={offered !== 'available'}>
      <p className="SignInPage-words">{t.inBrowser}</p>
      <div className="Providers-buttons">
        {(Object.keys(PROVIDERS) as Provider[]).map(provider => (
          <Button key={provider} onClick={() => onChosen(provider)}>
            {PROVIDERS[provider]}
          </Button>
        ))}
      </div>
    </div>
  );
}
