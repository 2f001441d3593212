import { useRef } from 'react';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openHome, openView } from '../../page/openView.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { useWords } from '../../words/useWords.ts';
import { openedSince, openSession, sessionSources } from './asking.ts';
import './Elsewhere.css';
import { elsewhereWords } from './elsewhereWords.ts';
import { BROWSER_ELSEWHERE } from './kinds.ts';

const LOOK_EVERY_MS = 4_000;
const CLOUD_REASONS = ['plan', 'limit', 'policy'] as const;

/** In a blank browser, and where one has ended: the others that there are. Nothing where the service has none. */
export function RemoteChoice({ chat, hasEnded }: { chat: string | null; hasEnded?: boolean }) {
  const t = useWords(elsewhereWords);
  const sources = useAnswer(sessionSources);
  const { answer } = sources;
  // Another computer comes and goes meanwhile.
  useLookAgain(sources, answer !== null, LOOK_EVERY_MS);
  const since = useRef(0);
  const opening = useAction(
    async (nodeId: string | null) => {
      since.current = Date.now();
      return openSession({ plane: nodeId === null ? 'cloud' : 'desktop', nodeId, conversationId: chat });
    },
    nodeId => openedSince(since.current, { nodeId, conversationId: chat }),
  );
  const desktops = answer?.desktops.filter(one => one.available) ?? [];
  const refused = answer?.desktops.filter(one => one.connected && !one.available) ?? [];
  if (!answer) return null;
  const { cloud } = answer;
  const why = CLOUD_REASONS.find(one => one === cloud.reason);
  async function open(nodeId: string | null) {
    const home = openHome();
    const session = await opening.run(nodeId);
    if (session) openView(BROWSER_ELSEWHERE, { sessionId: session.sessionId }, home);
  }
  return (
    <div className="RemoteChoice">
      {(cloud.available || desktops.length > 0) && <p>{hasEnded ? t.another : t.orWatch}</p>}
      <div>
        {cloud.available && (
          <Button size="small" busy={opening.isBusy} onClick={() => void open(null)}>
            {t.inCloud}
          </Button>
        )}
        {desktops.map(({ nodeId, name }) => (
          <Button key={nodeId} size="small" busy={opening.isBusy} onClick={() => void open(nodeId)}>
            {name || t.aDesktop}
          </Button>
        ))}
      </div>
      {!cloud.available && <small>{why ? t[`noCloud_${why}`] : t.noCloud}</small>}
      {refused.map(({ nodeId, name, reason }) => (
        <small key={nodeId}>{t[reason === 'remote_control_off' ? 'notRemote' : 'notThere'](name || t.aDesktop)}</small>
      ))}
      <Refused refusal={opening.refusal}>{t.notDone}</Refused>
    </div>
  );
}
