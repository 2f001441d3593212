import { useState } from 'react';
import type { AssistantRunWaitingUser } from '../../core-adapter/conversation-facts/progress/waitingUser.ts';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import {
  type AssistantRunBrowserBindingCard,
  browserPlaneBffPath,
  readAssistantRunBrowserPlanePayload,
} from '../../core-adapter/run-step-facts/browser/browserPlane.ts';
import type { BrowserPlaneChoiceRequest } from '../../core-contracts/run-step-facts/browser/browserPlane.ts';
import { Button } from '../design/Button.tsx';
import { ClockIcon } from '../design/icons.tsx';
import { api, ask, isRefusal } from '../state/bridge.ts';
import type { LiveRun } from './state/liveRun.ts';
import { useSpeech } from './state/useSpeech.ts';
import './WaitCard.css';
import type { ChatWords } from './state/lines.ts';

/** What the person can do about it, where Core leaves that open. */
function hintOf({ reason }: AssistantRunWaitingUser, t: ChatWords): string {
  if (reason === 'cloud_parse_consent') return t.waitParse;
  if (reason === 'desktop_handoff' || reason === 'desktop_user_operating') return t.waitDesktop;
  return reason === 'clarification' || reason === 'user_action' ? t.waitAnswer : t.waitApproval;
}

function bindingCardIn(events: readonly AssistantRunEvent[]): AssistantRunBrowserBindingCard | null {
  const planes = events.flatMap(({ payload }) => readAssistantRunBrowserPlanePayload(payload) ?? []);
  return planes.at(-1)?.bindingCard ?? null;
}

/** `said`: the last words of the assistant, which may be the question itself. */
export function WaitCard({ live, said }: { live: LiveRun; said: string }) {
  const { t, language } = useSpeech();
  const wait = live.turn?.waitingUser;
  if (!wait) return null;
  const question = wait.localizedDetail?.[language];
  const card = wait.reason === 'browser_takeover' ? bindingCardIn(live.run?.events ?? []) : null;
  return (
    <section className="WaitCard" aria-label={t.waiting}>
      <ClockIcon className="WaitCard-icon" />
      <div>
        {question && !said.includes(question) && <p className="WaitCard-question">{question}</p>}
        {card ? <LoginChoice card={card} /> : <p className="WaitCard-hint">{hintOf(wait, t)}</p>}
      </div>
    </section>
  );
}

type Choice = BrowserPlaneChoiceRequest['choice'];

/** Where a page asks for a login, which only a browser on this computer can have. */
function LoginChoice({ card }: { card: AssistantRunBrowserBindingCard }) {
  const { t } = useSpeech();
  const [chosen, setChosen] = useState<Choice | null>(null);
  const [hasFailed, setFailed] = useState(false);
  async function choose(choice: Choice) {
    const path = browserPlaneBffPath(card.decisionPath);
    if (!path) return;
    setChosen(choice);
    setFailed(false);
    const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body: { choice } }));
    if (!isRefusal(answer)) return;
    setChosen(null);
    setFailed(true);
  }
  const words = { bind_desktop: t.loginHere, continue_in_cloud: t.loginNot };
  return (
    <>
      <div className="WaitCard-choices">
        {card.options.map(choice => (
          <Button
            key={choice}
            size="small"
            kind={choice === 'bind_desktop' ? 'primary' : 'plain'}
            busy={chosen === choice}
            disabled={chosen !== null && chosen !== choice}
            onClick={() => void choose(choice)}
          >
            {words[choice]}
          </Button>
        ))}
      </div>
      {hasFailed && (
        <p className="WaitCard-hint" role="alert">
          {t.notDecided}
        </p>
      )}
    </>
  );
}
